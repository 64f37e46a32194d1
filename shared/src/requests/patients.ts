import type { HrDocument, HrReportingDocument, PatientInfo, PatientRecord, ServerId } from '../records.ts';
import type { Nothing } from '../requests.ts';

// Patients, and what is known about them beside their records.

/** A record as the server has it: with its id there, and the stamp of its last change. */
export type Saved<Kept> = Kept & { readonly id: string; readonly mt: string };

/** What a page asks for beside the record that it saves. Nothing of it is stored. */
export interface SaveWishes {
  /** "override" keeps the own version though somebody else has changed the record. */
  readonly solveConflict?: string;
  /** Says nothing when the entry is closed. */
  readonly silent?: 1;
  /** The entry may be saved although it is closed. */
  readonly grantSave?: 1;
  /** Does what belongs to closing, and leaves the entry open. */
  readonly onlyRunPlugins?: boolean;
}

/** What lists of patients show of one of them, for one identity. */
export interface PatientGlimpse {
  readonly ztatuz: { readonly isActive: boolean; readonly jeMrtvy: boolean };
  /** He is registered with the identity's doctor. */
  readonly kapitovany: boolean;
  /** With whom he is registered. */
  readonly komuPatri: string;
  readonly nextAppo: string | null;
  readonly lastHr: string | null;
  readonly lastLab: string | null;
  /** His visits of the last month. */
  readonly lmVisits: number;
  readonly bilancia: unknown;
  readonly 'p-telefon': string | null;
  readonly 'p-lang': string | null;
}

/** A patient with his entries and accounting copies, as he goes from one installation to another. Entries may go without him. */
export interface PatientBundle extends PatientRecord {
  readonly __: {
    readonly hrs: { readonly data: readonly HrDocument[] };
    readonly hrReportings: { readonly data: readonly HrReportingDocument[] };
  };
}

/** Which patients are wanted. Days are written YYYY-MM-DD. */
export interface PatientQuery {
  readonly examinedFrom?: string | null | undefined;
  readonly examinedUntil?: string | null | undefined;
  readonly bornFrom?: string | null | undefined;
  readonly bornUntil?: string | null | undefined;
  readonly billTo?: unknown;
  /** Whether they are registered with the doctor, and whether they are foreigners. */
  readonly kapit?: unknown;
  readonly nonsk?: unknown;
  /** The day of their next appointment, or the first and the last one with a comma between. */
  readonly appoDate?: string | null | undefined;
  readonly appoCal?: readonly string[] | undefined;
  readonly appoType?: readonly string[] | undefined;
}

/** A patient in a list, with the payer of his registration and his next appointment. */
export interface QueriedPatient extends PatientRecord {
  readonly _id: string;
  readonly _kapZP: string | null;
  readonly _nextAppo: string | null;
  readonly _appoType: unknown;
  readonly _appoTime: string | null;
  /** In minutes. */
  readonly _appoDuration: number | null;
  /** Marks his row. */
  readonly _priority?: unknown;
}

export interface PatientRequests {
  'POST patients': { asks: PatientRecord & SaveWishes; answers: Saved<PatientRecord> };
  /** Members that aren't sent stay as they are. */
  'PUT patients/:id': { asks: PatientRecord & SaveWishes; answers: Saved<PatientRecord> };
  /** The patient, or the entry: links and lists don't always know which of them they name. */
  'GET patients/:id': {
    asks: Nothing;
    answers: (Saved<PatientRecord> & { readonly loopbackModel: 'patient' }) | (Saved<HrDocument> & { readonly loopbackModel: 'hr' });
  };
  /** With his names he is also known by a number that he had before. */
  'GET patients/byCode': {
    asks: Pick<PatientRecord, 'lastName' | 'firstName'> & { readonly code: string };
    answers: { readonly patient?: Saved<PatientRecord> };
  };
  'DELETE patients/:id': { asks: Nothing; answers: Deleted };
  'PATCH patients/merge': {
    asks: { readonly targetId: string; readonly sourceIds: readonly string[] };
    /** The code is that of the one who stays, `codes` are those that all of them had, by their ids. */
    answers: { readonly moved: number; readonly code: string; readonly codes: Readonly<Record<string, string>> };
  };
  /** With ids of entries only those, without the patient. */
  'GET patients/export': {
    asks: { readonly patientId: ServerId; readonly hrIds?: readonly ServerId[]; readonly excludePatient?: true };
    answers: PatientBundle;
  };
  /** Answers the patient's id. */
  'POST patients/import': {
    asks: {
      readonly data: Readonly<Record<string, unknown>>;
      readonly handlePatient: number;
      readonly handleHr: number;
      readonly openPatientId?: ServerId;
    };
    answers: string;
  };
  'POST patients/change-zp-or-code': { asks: { readonly patientId: ServerId }; answers: { readonly changed: number } };
  'GET patients/query': { asks: PatientQuery; answers: readonly QueriedPatient[] };

  /** By the patients' codes and the identities. */
  'GET patients/inspect': {
    asks: {
      readonly codes: readonly (readonly [code: string | null, id: string | null])[];
      /** All of the user's own when there are none. */
      readonly identities: readonly string[] | undefined;
      readonly keys: readonly (keyof PatientGlimpse)[];
    };
    answers: Readonly<Record<string, Readonly<Record<string, Partial<PatientGlimpse>>>>>;
  };
  /** A patient in a few words, as HTML. */
  'GET patients/info': {
    asks: {
      readonly id: string | undefined;
      readonly code: string | undefined;
      readonly kind: 'calendar' | 'comment';
      readonly format: string;
    };
    answers: string;
  };
  'GET patients/signal-info': { asks: { readonly id: string }; answers: Nothing };
  'GET patientInfos/byCode': { asks: { readonly patientCode: string }; answers: PatientInfo };
  /** Gathers it anew, and tells everybody. */
  'POST patientInfos/byCode': { asks: { readonly patientCode: string }; answers: Nothing };
  'PUT patientInfos/byCode': {
    asks: { readonly patientCode: string; readonly targetIdentities: readonly string[]; readonly data: object };
    answers: Nothing;
  };
  'DELETE patientInfos/byCode': { asks: { readonly patientCode: string }; answers: Nothing };
  'POST patientInfos/build-all': {
    asks: {
      readonly speakToUi: true;
      readonly wait?: boolean;
      readonly onlyMissing?: boolean;
      /** Forgets what identities have stored that are gone. */
      readonly cleanup?: boolean;
      readonly remoteLog?: boolean;
    };
    answers: { readonly removed: number };
  };
}

export interface Deleted {
  /** The ids of what was deleted. */
  readonly deleted: readonly string[];
}
