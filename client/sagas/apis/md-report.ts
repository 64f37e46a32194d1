import { isHrTypeNormalAndNotDeleted } from 'shared/cleverData';
import { hrTypes } from 'shared/cs/entries';
import { formatDate, moveDate } from 'shared/dates';
import type { HrDocument, PatientRecord } from 'shared/records';
import type { Asks } from 'shared/requests';
import type { OverviewRequest } from 'shared/requests/reports';
import type { NewTask } from 'shared/requests/tasks';
import { reported, reportedAnswer } from '#sagas/apis/api-helpers';
import { apiLong, apiS, type Criteria, path, UNLIMITED } from '#services/endpoints';

type Body = Readonly<Record<string, unknown>>;

/** Which entries are wanted. Days are written YYYY-MM-DD. */
export interface HrsCriteria {
  examinedFrom?: string;
  examinedUntil?: string;
  readonly filterSections?: unknown;
  readonly billTo?: string | readonly string[];
  readonly hrState?: unknown;
  readonly patientId?: string | readonly (string | null)[];
  readonly patientRc?: string;
  type?: readonly string[];
  readonly ownerId?: string | readonly string[];
}

/** An entry with the patient's name, and his accounting copy in place of what it reports. */
export interface QueriedHr extends HrDocument {
  readonly _patient?: PatientRecord;
}

export const fetchHrsQuery = ({
  examinedFrom,
  examinedUntil,
  filterSections,
  billTo,
  hrState,
  patientId,
  patientRc,
  type,
  ownerId,
}: HrsCriteria) =>
  reported('fetchHrsQuery', async () => {
    const criteria = { examinedFrom, examinedUntil, filterSections, billTo, hrState, patientId, patientRc, type, ownerId };
    return { hrs: await apiLong.find<readonly QueriedHr[]>(path`hrs/query`, { ...criteria, enrich: 1, mergeReporting: true }) };
  });

/** Entries for the ambulatory book: all that doctors write about care, unless the criteria name types. They get what was missing. */
export function fetchKnihaAmbulantna(criteria: HrsCriteria): ReturnType<typeof fetchHrsQuery> {
  criteria.type ??= Object.values(hrTypes).filter(isHrTypeNormalAndNotDeleted);
  return fetchHrsQuery(criteria);
}

const dayFromNow = (months: number) => formatDate(moveDate(new Date(), months, 'M'), 'YYYY-MM-DD');

/** Invoices of the last two years, unless the criteria name days. They get what was missing. */
export function fetchKnihaFaktur(criteria: HrsCriteria): ReturnType<typeof fetchHrsQuery> {
  criteria.examinedFrom ??= dayFromNow(-24);
  criteria.examinedUntil ??= dayFromNow(3);
  const { examinedFrom, examinedUntil, patientId } = criteria;
  return fetchHrsQuery({ examinedFrom, examinedUntil, type: [hrTypes.accountingDocument], ...(patientId !== undefined && { patientId }) });
}

/** The members of a record that a request may name; others stay out. */
const pick = (record: Criteria, names: string): Criteria => Object.fromEntries(names.split(' ').map((name) => [name, record[name]]));

export const fetchCasesQuery = (criteria: Criteria) =>
  reported('fetchCasesQuery', async () => ({
    cases: await apiLong.find<readonly Body[]>(path`hrs/query-cases`, pick(criteria, 'objFrom objUntil xcaseFrom xcaseUntil')),
  }));

export const fetchPatientQuery = (criteria: Criteria) =>
  reported('uzavierka', async () => {
    const names = 'examinedFrom examinedUntil bornFrom bornUntil billTo kapit nonsk appoDate appoCal appoType';
    return { patients: await apiLong.find<readonly PatientRecord[]>(path`patients/query`, pick(criteria, names)) };
  });

export const fetchConfigPzsUsers = () =>
  reported('uzavierka', async () => ({ 'config-pzs': await apiS.ask('GET customs/config-pzs-users', {}) }));

export const fetchPrehladyAmbulancie = (request: OverviewRequest) =>
  reported('fetchPrehladyAmbulancie', () => apiS.ask('POST dashboard/xlsx-report', request, { within: UNLIMITED }));
/** The server sends the overview as a message, which opens by itself. */
export const openPracticeReport = (id: string) =>
  fetchPrehladyAmbulancie({ setup: { reports: [id], options: { sendData: true, autoOpen: true } } });
/** All of them, one beside the other. */
export const openPracticeReports = () => fetchPrehladyAmbulancie({ setup: { reports: [], options: { autoOpen: true } } });
export const cleanPrehladyAmbulancie = () =>
  reported('cleanPrehladyAmbulancie', () => apiS.ask('GET dashboard/clean-report', {}, { within: UNLIMITED }));

/** Runs a procedure over stored entries. It only tells what it would do, unless `allowWrite` is set. */
export const fetchTestHr = (patch: Body) =>
  reported('patchHr', () => apiLong.post<Body>(path`hrs/patch`, { ...patch, allowWrite: Boolean(patch.allowWrite) }));
export const fetchRefactorHrs = (record: Body) => reported('patchHr', () => apiLong.post(path`hrs/refactor`, record));

export const queryQvAudit = (query: Asks<'POST audits/query'>) =>
  reportedAnswer('patient-log', async () => ({ data: await apiS.ask('POST audits/query', query, { within: UNLIMITED }) }));

export const fetchTasks = () => reportedAnswer('fetchTasks', async () => ({ data: await apiS.ask('GET tasks/list', {}) }));
export const createTask = (data: NewTask) => reportedAnswer('createTask', () => apiS.ask('POST tasks/create-task', { data }));
