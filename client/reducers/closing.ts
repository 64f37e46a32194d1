import type { ClosingOptions } from 'shared/requests/months';
import type { Action } from '#reducers/slice';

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
