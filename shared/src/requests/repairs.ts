import type { Nothing } from '../requests.ts';

// Changes of many records at once, which an administrator starts.

type Fields = Readonly<Record<string, unknown>>;

/** A rule about performances, as its form was filled in. */
export interface Instructions {
  readonly subject?: Fields;
  readonly replace?: Fields;
  readonly add?: Fields;
  readonly remove?: Fields;
}

/** What would change, or has changed, as a table. */
export interface Changes {
  readonly headers: readonly string[];
  readonly rows: readonly (readonly unknown[])[];
}

/** What looking through all entries came to. */
export interface Looked {
  readonly count: number;
  readonly altered: number;
  readonly faults: readonly string[];
}

export interface RepairRequests {
  /** Runs a procedure over stored entries, or over patients. */
  'POST hrs/patch': {
    asks: {
      readonly procedure: string;
      /** Else it is only tried. */
      readonly allowWrite: boolean;
      /** Days are written YYYY-MM-DD. */
      readonly examinedFrom?: string | undefined;
      readonly examinedUntil?: string | undefined;
      readonly billTo?: unknown;
      readonly patientId?: unknown;
      readonly hrIds?: readonly (string | null | undefined)[];
      readonly fromOwnerId?: string | undefined;
      readonly toOwnerId?: unknown;
      /** Such as "2 days" or "-2 months". */
      readonly timeVector?: string | undefined;
      readonly options?: { readonly status: unknown };
    };
    answers: Changes;
  };
  /** Applies a rule about performances to the entries that are named. */
  'POST hrs/refactor': {
    asks: { readonly hrIds: readonly unknown[]; readonly instructions: Instructions };
    answers: { readonly altered: number };
  };
  /** Looks through all entries, and mends how they are stored. */
  'POST hrs/fix': { asks: Nothing; answers: Looked };
  'POST customs/fix-models': { asks: Nothing; answers: Looked };
  /** Entries get another doctor. This server does that with `hrs/patch`. */
  'POST patients/reown': { asks: object; answers: Nothing };
}
