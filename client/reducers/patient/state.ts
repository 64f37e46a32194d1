import type { historyModes, patientModes } from 'shared/cs/entries';
import type { PatientSummary as Computed } from 'shared/patient-summary';
import type { HrDocument, HrReportingDocument, PatientRecord } from 'shared/records';
import type { AuditRecord } from 'shared/requests/reports';
import type { StoreKey } from '#libs/record-ids';
import type { SessionsFilter } from '#reducers/session-filters';
import type { Collection, CollectionItem } from '#reducers/slice-reducers-helpers';

export type PatientMode = (typeof patientModes)[keyof typeof patientModes];
/** The modes in which an accounting copy of the entry is shown. */
export type ReportingMode = 'rProper' | 'rAmend' | 'rAdditive';
export type HistoryMode = (typeof historyModes)[keyof typeof historyModes];

interface StoredItem extends CollectionItem {
  /** Written from a live model, which must not load its own words back. */
  readonly '@ignore'?: boolean;
}

/** An entry as the store holds it. */
export type SessionRecord = HrDocument & StoredItem;
/** An accounting copy as the store holds it. */
export type ReportingRecord = HrReportingDocument & StoredItem & Pick<HrDocument, '@tempId'>;

/** An e-mail or text message to the patient. */
export type LogRecord = AuditRecord & CollectionItem;

/** What is computed from a patient's record and entries; "@my" is what the server knows for the user's own identity. */
export type PatientSummary = Readonly<Computed>;

/** When the patient last had each drug, aid and procedure: "class/id" → ISO time. */
export type PatientBilance = Readonly<Record<string, string>>;

export interface SummaryStatus {
  readonly state?: 'processing' | 'done' | 'failed';
  readonly errors?: readonly unknown[];
}

/** An entry before and after its last change. */
export interface SessionChanges {
  readonly old: { readonly storeKey: StoreKey; readonly data: SessionRecord | undefined };
  readonly new: { readonly storeKey: StoreKey; readonly data: SessionRecord | undefined };
}

type ByPatient<T> = Readonly<Record<string, T>>;

/**
 * Working copies of the patients opened in this run, and what the patient page shows of them. Records that the server
 * doesn't have yet are kept under temporary ids ("p-…", "hr-…") and move when they get their own.
 */
export interface PatientState {
  readonly currentPatient: StoreKey | null;
  readonly currentPatientMode: PatientMode | null;
  readonly currentHistoryMode: HistoryMode;
  /** Store key of the entry that is being written. */
  readonly currentPatientSession: StoreKey | null;
  readonly currentPatientSessionReporting: StoreKey | null;
  readonly patients: ByPatient<PatientRecord>;
  readonly sessions: ByPatient<Collection<SessionRecord>>;
  readonly reportings: ByPatient<Collection<ReportingRecord>>;
  readonly logs: ByPatient<Collection<LogRecord>>;
  readonly summaries: ByPatient<PatientSummary>;
  readonly currBilance: { readonly patientId: StoreKey | null; readonly items: PatientBilance };
  readonly sessionsFilter: SessionsFilter;
  /** What was shown or asked once since the patient was opened. */
  readonly oncePerPatient: Readonly<Record<string, unknown>>;
  readonly 'summary-status'?: SummaryStatus;
  readonly sessionChanges?: SessionChanges;
}

export const initialPatientState: PatientState = {
  currentPatient: null,
  currentPatientMode: null,
  currentHistoryMode: 'sessions',
  currentPatientSession: null,
  currentPatientSessionReporting: null,
  patients: {},
  sessions: {},
  reportings: {},
  logs: {},
  summaries: {},
  currBilance: { patientId: null, items: {} },
  sessionsFilter: { config: false, apply: false },
  oncePerPatient: {},
};

/** Flags of `oncePerPatient`: the warning about an old entry was given, the overview was offered, what is most important was shown. */
export const oneTimeWarningHrAge = 'hr-age';
export const oneTimeOpenPatientSummary = 'oneTimeOpenPatientSummary';
export const oneTimeSummaryWarning = 'summary-warning';

export const summaryStatusStates = { processing: 'processing', done: 'done', failed: 'failed' } as const;

/** Where the page goes after an entry was closed. */
export const AFTER_CLOSE_HR = [
  { name: 'history', label: 'História' },
  { name: 'stack', label: 'Do čakárne' },
  { name: 'currentPage', label: 'Bez zmeny' },
] as const;

export const selListReportingModes = () =>
  [
    { id: 'rProper', label: 'bežná' },
    { id: 'rAmend', label: 'opravná' },
    { id: 'rAdditive', label: 'aditívna' },
  ] as const;
