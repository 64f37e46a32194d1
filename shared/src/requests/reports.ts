import type { DekurzJSON } from '../entry-json.ts';
import type { GridSheet, SheetGrid } from '../grid.ts';
import type { PatientRecord, ServerId } from '../records.ts';
import type { Nothing } from '../requests.ts';

// Overviews of the whole practice, and the log of what went to its patients.

/** Which overviews are wanted; without a name all of them, one beside the other. */
export interface OverviewRequest {
  readonly printId?: string;
  readonly regenerate?: unknown;
  readonly setup?: {
    readonly reports?: readonly string[];
    readonly options?: { readonly sendData?: boolean; readonly autoOpen?: boolean };
    /** What the user has set for it. */
    readonly editor?: DekurzJSON;
    readonly query?: unknown;
  };
}

/** An e-mail or text message to a patient. */
export interface AuditRecord {
  readonly id: string;
  readonly time: string;
  readonly type: string;
  /** `status` is one of `qvAuditStatuses`. */
  readonly data: { readonly status?: number; readonly [member: string]: unknown };
}

export interface ReportRequests {
  'GET dashboard/list-grids': { asks: Nothing; answers: readonly GridSheet[] };
  'GET dashboard/sheet-to-grid': { asks: { readonly file: string; readonly sheet: string }; answers: SheetGrid };
  /** Both send what was asked for as a message. */
  'GET dashboard/clean-report': { asks: Nothing; answers: Nothing };
  'POST dashboard/xlsx-report': { asks: OverviewRequest; answers: Nothing };
  /** The types are separated by commas. */
  'GET audits/patient-log': { asks: { readonly patientId: ServerId; readonly type: string }; answers: readonly AuditRecord[] };
  'POST audits/query': {
    asks: {
      /** Days are written YYYY-MM-DD. */
      readonly dateFrom?: string;
      readonly dateUntil?: string;
      readonly patientId?: ServerId | undefined;
      readonly tel?: string;
      readonly email?: string;
    };
    answers: readonly (AuditRecord & { readonly patient?: PatientRecord | undefined })[];
  };
}
