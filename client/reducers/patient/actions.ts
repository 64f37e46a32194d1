import type { PatientInfo, PatientRecord } from 'shared/records';
import type { StoreKey } from '#libs/record-ids';
import type {
  HistoryMode,
  LogRecord,
  PatientBilance,
  PatientMode,
  PatientSummary,
  ReportingRecord,
  SessionRecord,
  SummaryStatus,
} from '#reducers/patient/state';
import type { SessionsFilter } from '#reducers/session-filters';
import { action } from '#reducers/slice';
import type { SessionFlag, SortOrder } from '#reducers/slice-reducers-helpers';

/** The collections of a patient. */
export type CollectionName = 'sessions' | 'reportings' | 'logs';

interface OfPatient {
  readonly patientId: StoreKey;
}
interface OfSession extends OfPatient {
  /** Store key of the entry or accounting copy. */
  readonly sessionId: StoreKey;
}
/** What happens to a record whose data bring an id other than its store key. */
interface RefreshKeys {
  /** It moves to that id. */
  readonly refreshStoreKey?: boolean;
  /** It becomes, or stays, the current one under its new key. */
  readonly refreshCurrent?: boolean;
}

// --- Changes of the store -------------------------------------------------------------------------------------------

export const redSwitchCurrentPatient = action<{ readonly patientId: string | null }>('RED_SWITCH_CURRENT_PATIENT');
export const redSwitchCurrentSession = action<{ readonly sessionId: string | false | null }>('RED_SWITCH_CURRENT_SESSION');
export const redSwitchCurrentReporting = action<{ readonly sessionReportingId?: string | null }>('RED_SWITCH_CURRENT_REPORTING');
export const redChangeCurrentPatientMode = action<PatientMode | null>('RED_CHANGE_CURRENT_PATIENT_MODE');
export const redSetCurrentHistoryMode = action<HistoryMode>('RED_SET_CURRENT_HISTORY_MODE');

export interface ToggleExpanded extends OfPatient {
  readonly key?: CollectionName;
  /** A store key, true for all shown records, nothing to collapse all. */
  readonly sessionId?: string | boolean | null;
  readonly forceState?: boolean | null;
  readonly autoChoice?: 'withCommentOrPriority' | 'historyPreopenLatest';
}
export const redToggleSessionExpanded = action<ToggleExpanded>('RED_TOGGLE_SESSION_EXPANDED');
export const redPrepareNewHr = action<{ readonly defaultSessionTitle?: string; readonly switch?: boolean } | undefined>(
  'RED_PREPARE_NEW_HR',
);

export interface UpsertPatient {
  readonly id: string;
  readonly data: PatientRecord;
  /** False keeps the entries and accounting copies that are loaded. */
  readonly sessions?: readonly SessionRecord[] | false;
  readonly reportings?: readonly ReportingRecord[] | false;
  readonly changeMode?: PatientMode;
}
export const redUpsertPatient = action<UpsertPatient>('RED_UPSERT_PATIENT');

export interface OrganizePatient extends OfPatient {
  /** Makes a new entry when the user has none to go on with. */
  readonly prepareNewSession?: boolean;
  readonly forcePrepareNewSession?: boolean;
  readonly defaultSessionTitle?: string;
}
export const redPatientOrganize = action<OrganizePatient>('RED_PATIENT_ORGANIZE');
export const redSetSessionSortOrder = action<OfPatient & { readonly key?: CollectionName; readonly sortOrder: SortOrder }>(
  'RED_SET_SESSION_SORT_ORDER',
);
export const redSetSessionFilter = action<Partial<SessionsFilter> | null | undefined>('RED_SET_SESSION_FILTER');
export const redSetFilterSessions = action<{
  readonly items: Readonly<Record<string, SessionRecord>>;
  readonly filterItems: Readonly<Record<string, SessionRecord>>;
  readonly filterFlag: SessionFlag | null;
}>('RED_SET_FILTER_SESSIONS');

export interface UpdatePatient extends OfPatient {
  readonly data: PatientRecord;
  /** The patient moves to the id that the data bring, with all that belongs to him. */
  readonly refreshStoreKey?: boolean;
}
export const redPatientPartialUpdate = action<UpdatePatient>('RED_PATIENT_PARTIAL_UPDATE');

export interface UpdateSession extends OfSession, RefreshKeys {
  readonly data?: Partial<SessionRecord>;
  readonly update?: Partial<SessionRecord>;
  /** The live model of the entry must not load this change. */
  readonly ignore?: boolean;
}
export const redSessionPartialUpdate = action<UpdateSession>('RED_SESSION_PARTIAL_UPDATE');

export interface UpdateReporting extends OfSession, RefreshKeys {
  readonly data?: Partial<ReportingRecord>;
  readonly ignore?: boolean;
}
export const redSessionReportingPartialUpdate = action<UpdateReporting>('RED_SESSION_REPORTING_PARTIAL_UPDATE');
export const sessionKill = action<OfSession>('SESSION_KILL');
export const sessionReportingKill = action<OfSession>('SESSION_REPORTING_KILL');

/** What the live models hold of the open records: each only when its model holds that very record. */
export interface LiveData {
  readonly patient?: PatientRecord;
  readonly session?: SessionRecord;
  readonly reporting?: ReportingRecord;
}
interface PushModels {
  readonly dbgRef?: unknown;
  /** Put in on the way to the reducer, which never reads a model itself. */
  readonly live?: LiveData;
}
/** Brings the store up to date with the live models. */
export const redPushModelsToStore = action<PushModels | undefined>('RED_PUSH_MODELS_TO_STORE');

/** Drops a patient who is neither open nor changed. */
export const redCleanPatientData = action<string>('RED_CLEAN_PATIENT_DATA');
export const redSetPatientBilance = action<{ readonly id: string; readonly data: PatientBilance }>('RED_SET_PATIENT_BILANCE');
export const redSetPatientSummary = action<{ readonly id: string; readonly data: PatientSummary }>('RED_SET_PATIENT_SUMMARY');
export const redSetPatientSummaryStatus = action<SummaryStatus>('RED_SET_PATIENT_SUMMARY_STATUS');
export const redSetPatientInfo = action<{ readonly patientCode: string; readonly data: PatientInfo }>('RED_SET_PATIENT_INFO');
export const redUpdateCurrentPatientInfo = action<{ readonly patientCode: string; readonly data?: PatientInfo | null }>(
  'RED_UPDATE_CURRENT_PATIENT_INFO',
);
export const clearSessionChanges = action('CLEAR_SESSION_CHANGES');
/** A null value takes the flag away. */
export const redSetOncePerPatient = action<Readonly<Record<string, unknown>>>('RED_SET_ONCE_PER_PATIENT');
export const redSetSessionRenderer = action<OfPatient & { readonly storeKey: StoreKey | true; readonly renderer?: string }>(
  'RED_SET_SESSION_RENDERER',
);
export const redSetPatientLog = action<OfPatient & { readonly logs?: readonly LogRecord[] }>('RED_SET_PATIENT_LOG');
