import { specializationCodes } from 'shared/cs/care';
import { cLifeCycle, reportPriorities } from 'shared/cs/entries';
import { formatDate } from 'shared/dates';
import type { DekurzJSON, StoredFieldValue } from 'shared/entry-json';
import type { PatientRecord } from 'shared/records';
import { globalState } from '#libs/store';
import { selCurrentUserSpecialization } from '#reducers/current-user';
import type { LifeCycle } from './descriptor.ts';
import { form, NO_PATIENT } from './form.ts';
import { date, readOptions, yesNo } from './options.ts';

/** Whose confirmation was chosen, whoever is open by now. */
const patientIdIn = (data: unknown): string => (data as { readonly p?: PatientRecord | null } | undefined)?.p?.id ?? '';

/** When the patient had his last preventive check, as his summary knows it. */
function lastCheck(patientId: string): string | undefined {
  const { stomatologiaAll: [latest] = [] } = (globalState().patient.summaries[patientId] ?? {}) as {
    readonly stomatologiaAll?: readonly { readonly dLast?: string }[];
  };
  return latest?.dLast;
}

const CHECKED = 'd_pp';
const ISSUED = 'd_vystavenie';
const dates = [
  date(CHECKED, 'dátum preventívnej prehliadky', { help: 'ak nevyplníte, použije sa dátum dekurzu', sameLine: true }),
  date(ISSUED, 'dátum vystavenia', { help: 'ak nevyplníte, použije sa dnešný dátum', sameLine: true }),
];
const noDate: StoredFieldValue = { value: '', props: {} };

/** Dates are stored with the patient for whom they were set. */
async function withPatient(value: DekurzJSON = {}, data: unknown): Promise<DekurzJSON> {
  const [section] = value.print ?? [];
  if (!section) return value;
  const marked = [CHECKED, ISSUED].map((name) => {
    const field = section.value[name] ?? noDate;
    return [name, { ...field, props: { ...field.props, propPatientId: patientIdIn(data) } }];
  });
  return { ...value, print: [{ ...section, value: { ...section.value, ...Object.fromEntries(marked) } }] };
}

/** Neither the settings nor a preset ever bring the dates of another patient. */
async function withOwnDates(value: DekurzJSON = {}, data: unknown, step: LifeCycle): Promise<DekurzJSON> {
  const [section] = value.print ?? [];
  if (!section) return value;
  const patientId = patientIdIn(data);
  const ownDate = (name: string) => {
    const field = section.value[name];
    return patientId && field?.props.propPatientId === patientId ? field : noDate;
  };
  let dates = { [CHECKED]: ownDate(CHECKED), [ISSUED]: ownDate(ISSUED) };
  if (step === cLifeCycle.switchPreset) {
    const last = lastCheck(patientId);
    const checked = last ? { value: formatDate(new Date(last), 'DD.MM.YYYY'), props: { propValue: last } } : noDate;
    dates = { [CHECKED]: checked, [ISSUED]: noDate };
  }
  return { ...value, print: [{ ...section, value: { ...section.value, ...dates } }] };
}

export default form({
  id: 'stomatologia-preventivka',
  title: 'Vykonanie preventívnej prehliadky',
  isDisabled: ({ p }, { cStore }) => {
    if (!p) return NO_PATIENT;
    return selCurrentUserSpecialization(cStore) !== specializationCodes.stomatologia || { priority: reportPriorities.hr };
  },
  dialog: { modifyValueBefore: withOwnDates, modifyValueAfter: withPatient },
  options: [...dates, yesNo('double', 'Dve kópie na jednu stranu')],
  collect: async (data, setup) => {
    const { [CHECKED]: checked, [ISSUED]: issued } = readOptions(dates, setup);
    return { dPp: checked || lastCheck(patientIdIn(data)), dVystavenia: issued || undefined };
  },
});
