// What the data server tells its clients. Members that only the server or only one view reads are left open.

import type { ClassOptions } from './search-result.ts';

/** The answer to a login. `id` is the token that every later request carries, bare, as `Authorization`. */
export interface LoginAnswer {
  readonly id: string;
  /** Lifetime of the token in seconds. */
  readonly ttl: number;
  /** The server also serves the UI pages. */
  readonly ui: boolean;
  readonly userId: string;
  /** Goes with every replication request as `X-Auth-RoRazadiv-Token`, beside the token. Never logged or shown. */
  readonly replicationToken: string;
}

/** A number series of a provider. */
export interface NumberSeries {
  readonly label: string;
  /** Its definition, as `shared/clever-sequence` reads it. */
  readonly pattern: string;
  /** Accounting documents may take their numbers from it. */
  readonly accountingDoc?: boolean;
}

export interface IdentityInfo {
  /** Doctor's code; its last three characters are the specialisation. */
  readonly code: string;
  readonly name: string;
  /** What the identity is called where the user chooses it; by default it has the doctor's name. */
  readonly display?: string;
  readonly specialization: string;
  readonly type?: string;
  /** How the identity is marked where the user chooses it; by default it is made of names and codes. */
  readonly identityLabelLine1?: string;
  readonly identityLabelLine2?: string;
  readonly identityLabelBgcolor?: string;
  readonly parentLekar?: { readonly code: string; readonly pzs: { readonly code: string } };
  readonly pzs: {
    readonly code: string;
    readonly ico: string;
    readonly name: string;
    readonly street?: string;
    readonly zip?: string;
    readonly city?: string;
    /** The address of the company, where it differs. */
    readonly reg_address?: string;
    readonly tel?: string;
    readonly email?: string;
    /** By name: "fa0" numbers the invoices. */
    readonly sequences?: Readonly<Record<string, NumberSeries>>;
    readonly sectionShortcutMap?: Readonly<Record<string, string>>;
  };
  /** Payers that this identity bills; missing means all. */
  readonly billTo?: readonly string[];
  readonly config: Readonly<Record<string, unknown>>;
}

export interface Identity {
  readonly roles: readonly string[];
  readonly info: IdentityInfo;
}

/** The logged-in user as the hello answer describes him. */
export interface HelloUser {
  readonly id: string;
  readonly userName: string;
  readonly email: string;
  /** His full name, his own code as a health worker, and how the support reaches him. */
  readonly display?: string;
  readonly code?: string;
  readonly emailSupport?: string;
  readonly telephone?: string;
  /** The identity he works under at first: a key of `identities`. */
  readonly ci: string;
  readonly identities: Readonly<Record<string, Identity>>;
  /** Id of the installation; part of the names of local databases. */
  readonly customerInst: string;
  readonly configVersion: string;
  readonly dbInfo: { readonly stackDb: string; readonly templateDbSuffix: string };
  /** How templates are replicated, whatever the user prefers: "auto", "once" or "manual". */
  readonly templateSyncMode?: string;
  readonly stackSyncMode: number;
  readonly stackTestMode: boolean;
  readonly prefs: Readonly<Record<string, unknown>>;
  readonly inGroup: readonly string[];
  readonly abilities: readonly unknown[];
  readonly uiFlags: Readonly<Record<string, unknown>>;
  readonly filterByFlags: readonly EntryFlag[];
}

/** Marks entries by a bit of their `_flag`; the history can be narrowed to them. */
export interface EntryFlag {
  readonly label: string;
  readonly value: number;
  /** The history opens with it, unless the user prefers another. */
  readonly default?: boolean;
}

export interface HelloAnswer {
  readonly serverName: string;
  readonly serverVersion: string;
  /** A news record is new or changed; 1 and 2 speak of the client's stored copy, false withdraws it. */
  readonly news: Readonly<Record<string, false | 1 | 2 | Readonly<Record<string, unknown>>>>;
  readonly upgrade: { readonly requireUpgrade: boolean; readonly updates: Readonly<Record<string, unknown>> };
  /** By class of search results. */
  readonly classOptions: Readonly<Record<string, ClassOptions>>;
  /** Only in the answer to a valid token. */
  readonly user?: HelloUser;
}

/** Body of every refused request: `{ error: ServerError }`. */
export interface ServerError {
  readonly message: string;
  readonly statusCode: number;
  readonly details?: ServerErrorDetails;
}

export interface ServerErrorDetails {
  /** Marks errors that the user is to see. */
  readonly _md?: true;
  readonly context?: string;
  readonly name?: string;
  readonly codes?: Readonly<Record<string, readonly string[]>>;
  readonly otherId?: string;
  readonly [member: string]: unknown;
}

/** What each connected page works on, by its push connection: the answer `mdSagaState` to every announced step. */
export type MdSagaState = Readonly<Record<string, PageState>>;

export interface PageState {
  readonly user: string;
  readonly identity?: string | undefined;
  readonly mode?: string | undefined;
  readonly patientId?: string | undefined;
  /** The entry that the page holds: nobody else may edit it meanwhile. */
  readonly sessionId?: string | undefined;
}

/** What the server pushes to the pages. */
export interface PushFrame {
  readonly type: string;
  readonly payload?: unknown;
}

/** What pages send over the push channel. */
export interface PageFrame {
  readonly msg: string;
  readonly payload?: unknown;
  readonly identity?: string;
}
