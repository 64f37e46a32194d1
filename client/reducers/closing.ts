import type { Action } from '#reducers/slice';

/** The settings of a closing and its invoices. Days are written DD.MM.YYYY. */
export interface ClosingOptions {
  readonly datumOdoslania?: string | null;
  readonly datumVystavenia?: string;
  readonly dniSplatnosti?: string | number;
  /** The identity that issues all invoices. */
  readonly lekarId?: string | null;
  /** The identities that are closed; `cAll` means all of the company. */
  readonly targetLekarList?: readonly string[];
  /** The same with each of them named. */
  readonly targetLekarListFixed?: readonly string[];
  readonly silentMerge?: boolean;
  readonly setSequence?: number;
  /** When the server showed the batches about which the user decides: it refuses that when others have changed them since. */
  readonly seen?: string;
  /** The payers that the user has ticked. */
  readonly targetZp?: readonly string[];
}

/** What one payer owes one group of doctors. */
export interface RegisterRow {
  readonly val: string;
  readonly zp: string;
  readonly needsFa?: boolean;
  readonly _final?: boolean;
  readonly targetLekarList?: readonly string[];
  /** The pattern of the number series of its invoice. */
  readonly sequence?: string;
}

export interface Register {
  readonly list: readonly RegisterRow[];
}

/** What every step of a monthly closing is asked with. */
export interface ClosingRequest {
  readonly contextId?: string;
  /** The month, YYYY/MM. */
  readonly obdobie: string;
  readonly mode: string;
  readonly recalculate?: boolean;
  readonly drop?: boolean;
  readonly useNext?: boolean;
  /** "errors": what is reported and what is wrong with it, in place of the closing. */
  readonly view?: string;
  readonly faOpts?: ClosingOptions | null;
  readonly sequenceRegister?: Register;
  /** What a new computation would put in the place of a closed one. */
  readonly tempRegister?: Register;
  readonly setSequence?: number;
}

/** A closing to be discarded. */
export interface DiscardRequest extends Pick<ClosingRequest, 'contextId' | 'obdobie'> {
  readonly config: { readonly mode: string; readonly faPatient?: unknown; readonly faOpts: ClosingOptions };
  /** Nobody is asked. */
  readonly silentKill?: boolean;
}

export interface RecalculateRequest {
  readonly contextId?: string;
  readonly monthId: string;
  readonly mode: string;
  /** Dispatched once it is done. */
  readonly afterAction?: Action | undefined;
}
