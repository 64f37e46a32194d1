import { hrStates, hrSuffix, hrTypes } from './cs/entries.ts';
import type { HelloUser, Identity } from './md.ts';
import type { HrDocument, PatientRecord } from './records.ts';

// --- Temporary ids --------------------------------------------------------------------------------------------------

let lastTime = 0;

/** Strictly rising, so that two records made within one millisecond are two records. */
function nextTime(): number {
  lastTime = Math.max(Date.now(), lastTime + 1);
  return lastTime;
}

/** Stands for the id of an entry until the server has it. */
export const getTempSessionId = (): string => `hr-${nextTime()}`;
/** Stands for the id of a patient until the server has him. */
export const getTempPatientId = (): string => `p-${nextTime()}`;
export const isTempSessionId = (id: unknown): id is string => typeof id === 'string' && id.startsWith('hr-');
export const isTempPatientId = (id: unknown): id is string => typeof id === 'string' && id.startsWith('p-');

// --- Entries --------------------------------------------------------------------------------------------------------

/** A new, open examination of now, written by the user under his identity. */
export function prepareNewHr(
  user: Pick<HelloUser, 'userName'> & Partial<Pick<HelloUser, 'ci'>>,
  identity: Identity | undefined,
  patientId: string,
  patient: PatientRecord | undefined,
  title = '',
  userName = user.userName,
  tempId?: string,
): HrDocument {
  const { ci = '' } = user;
  const { name = '', billTo: billed } = identity?.info ?? {};
  const payer = patient?.billTo ?? null;
  return {
    ...(tempId && { '@tempId': tempId }),
    patientId: patient?.id ?? patientId,
    code: patient?.code ?? null,
    state: hrStates.open,
    time: new Date().toISOString(),
    type: hrTypes.examination,
    billTo: billed && !billed.includes(payer ?? '') ? '0' : payer,
    ownerId: ci,
    owner: `${name} [${ci.slice(-3)}]`,
    summary: title,
    force: false,
    timeReportProper: null,
    timeReportAmended: null,
    u: userName,
    data: {},
  };
}

const specialTypes: readonly string[] = [
  hrTypes.accountingDocument,
  hrTypes.memo,
  hrTypes.promotion,
  hrTypes.case,
  hrTypes.ezRecordTmp,
  hrTypes.ezRecord,
];

/** Whether the entry is one that a doctor writes about a patient's care. */
export const isHrTypeNormalAndNotDeleted = (type: string): boolean => !specialTypes.includes(type) && !type.endsWith(hrSuffix.deleted);
