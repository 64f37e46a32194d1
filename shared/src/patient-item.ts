import { buildFullNameFromPatientDoc } from './clever-data/persons.ts';
import { billToZp, isEuPatient } from './clever-utils/patient-codes.ts';
import type { PatientRecord } from './records.ts';
import type { SearchItem } from './search-result.ts';

/** A patient as the search lists him. */
export const itemOfPatient = (patient: PatientRecord): SearchItem => {
  const { id, code, rc, billTo, title, firstName, lastName, birthDate, email, telephone, comment } = patient;
  return {
    classId: 'pacient',
    sourceId: 'pacient',
    itemId: id ?? '',
    displayName: buildFullNameFromPatientDoc(patient),
    displayCode1: rc || (code ?? ''),
    _cssClass: `zp-${billToZp(billTo) || '0'}${isEuPatient(code, billTo) ? ' eu' : ''}`,
    payloadSlim: { ids: { id, code }, props: { title, firstName, lastName, birthDate, email, tel: telephone, comment: Boolean(comment) } },
  };
};
