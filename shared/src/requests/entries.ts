import type { HrDocument, HrReportingDocument, PatientRecord, ServerId } from '../records.ts';
import type { Nothing } from '../requests.ts';
import type { Deleted, Saved, SaveWishes } from './patients.ts';

// Entries of the health record, their accounting copies, and memos.

/** A change of sections of stored entries that is made without an editor. */
export interface HrAlteration {
  /** One of `hrAlterOperations`. */
  readonly action: string;
  readonly hrId?: ServerId;
  readonly sectionId?: number | string;
  /** Whose entries are changed with `onAllHrs`. */
  readonly patientId?: ServerId;
  readonly onAllHrs?: boolean;
  readonly payload?: unknown;
}

/** Names the one memo that an identity keeps about a patient. */
export interface MemoDescriptor {
  readonly identity: string;
  readonly patientId: ServerId;
}

/** Which entries are wanted. Days are written YYYY-MM-DD. */
export interface EntryQuery {
  readonly examinedFrom?: string | undefined;
  readonly examinedUntil?: string | undefined;
  /** Entries that hold one of these sections. */
  readonly filterSections?: unknown;
  readonly billTo?: string | readonly string[] | undefined;
  /** Whether they are closed. */
  readonly hrState?: unknown;
  readonly patientId?: ServerId | readonly (string | null)[] | undefined;
  readonly patientRc?: string | undefined;
  readonly type?: readonly string[] | undefined;
  readonly ownerId?: string | readonly string[] | undefined;
}

/** An entry with its patient. */
export interface QueriedHr extends HrDocument {
  readonly _patient?: PatientRecord;
}

/** A case as one line: whose it is, what is done, by whom, and when it was booked for and ended. */
export interface QueriedCase {
  readonly _idhr: string | null | undefined;
  readonly rc: string | null | undefined;
  readonly lastName: string | null | undefined;
  readonly firstName: string | null | undefined;
  readonly billTo: string | null;
  readonly vd: string;
  readonly vv: string;
  readonly obj: unknown;
  readonly op: string;
  readonly anes: string;
  readonly xcase: unknown;
}

/** What accounting copies have taken over from their entry. */
export type TouchedReporting = Saved<Pick<HrReportingDocument, 'time' | 'summary' | 'code' | 'billTo' | 'ownerId'>> & {
  /** The stamp of the version that has taken it over. */
  readonly former?: string;
};

export interface EntryRequests {
  'POST hrs': { asks: HrDocument & SaveWishes; answers: Saved<HrDocument> };
  'POST patients/:patientId/hrs': { asks: HrDocument & SaveWishes; answers: Saved<HrDocument> };
  /** Members that aren't sent stay as they are. */
  'PUT patients/:patientId/hrs/:id': { asks: Partial<HrDocument> & SaveWishes; answers: Saved<HrDocument> };
  'GET hrs/:id': { asks: Nothing; answers: Saved<HrDocument> };
  'GET patients/:patientId/hrs/:id': { asks: Nothing; answers: Saved<HrDocument> };
  /** Which entries there are, each with when it was last changed. */
  'GET patients/:patientId/hrs/stamps': { asks: Nothing; answers: readonly Pick<Saved<HrDocument>, 'id' | 'mt'>[] };
  'GET patients/:patientId/hrs': { asks: WholeList; answers: readonly Saved<HrDocument>[] };
  'DELETE hrs/:id': { asks: Nothing; answers: Deleted };
  'DELETE hrs/:id/reporting': { asks: Nothing; answers: Deleted };
  'DELETE patients/:patientId/hrs': { asks: Nothing; answers: Deleted };
  'POST hrs/alter': {
    asks: { readonly bulkPayload: readonly HrAlteration[]; readonly speakToUi: true };
    answers: { altered: readonly string[] };
  };
  /** The same entry again on other days. */
  'POST hrs/multiply': {
    asks: { readonly dates: readonly (Date | string)[]; readonly hrTemplate: HrDocument };
    answers: { readonly created: readonly string[] };
  };
  'GET hrs/query': {
    /** Entries may come with their patient, and with what their accounting copy reports. */
    asks: EntryQuery & { readonly enrich: 1; readonly mergeReporting: true };
    answers: readonly QueriedHr[];
  };
  'GET hrs/query-cases': {
    asks: {
      readonly objFrom?: string | undefined;
      readonly objUntil?: string | undefined;
      readonly xcaseFrom?: string | undefined;
      readonly xcaseUntil?: string | undefined;
    };
    answers: readonly QueriedCase[];
  };

  'POST hrReportings': { asks: HrReportingDocument & SaveWishes; answers: Saved<HrReportingDocument> };
  'PUT hrReportings/:id': { asks: Partial<HrReportingDocument> & SaveWishes; answers: Saved<HrReportingDocument> };
  /** Those of one entry. */
  'GET hrReportings': {
    asks: { readonly filter: { readonly where: { readonly originHrId: string } } };
    answers: readonly Saved<HrReportingDocument>[];
  };
  'GET patients/:patientId/hrReportings': { asks: WholeList; answers: readonly Saved<HrReportingDocument>[] };
  /** The copies of an entry follow it, those of one mode or all. */
  'PATCH hrReportings/:hrId/touch': { asks: { readonly mode?: string }; answers: readonly TouchedReporting[] };
  'DELETE hrReportings/:id': { asks: Nothing; answers: Deleted };
  'DELETE patients/:patientId/hrReportings': { asks: Nothing; answers: Deleted };

  'GET hrs/memo-get': { asks: { readonly descriptor: MemoDescriptor }; answers: Saved<HrDocument> | null };
  /** Answers the memo that there is, or a new one. */
  'POST hrs/memo-create': {
    asks: { readonly descriptor: MemoDescriptor; readonly doc: Partial<HrDocument> };
    answers: Saved<HrDocument>;
  };
  'POST hrs/memo-update': {
    asks: { readonly descriptor: MemoDescriptor; readonly doc: Partial<HrDocument> & SaveWishes };
    answers: Saved<HrDocument>;
  };
  'DELETE hrs/memo-delete': { asks: { readonly descriptor: MemoDescriptor }; answers: Deleted };
}

/** Older servers answer only a part of a list unless they are told to give all of it. */
interface WholeList {
  readonly filter?: { readonly fields: readonly never[]; readonly limit: null };
}
