import type { NumberSeries } from '../md.ts';
import type { HrDocument, ServerId } from '../records.ts';
import type { Nothing } from '../requests.ts';
import type { OfMonth } from './months.ts';

// Invoices, and the number series from which they and other documents take their numbers.

/** What an accounting document belongs to. */
export interface DokladRef {
  /** The insurer. */
  readonly zp?: string | number;
  /** The kind of its batch. */
  readonly charakterDavky?: string;
  readonly [member: string]: unknown;
}

export interface Doklad {
  readonly ref: DokladRef;
  readonly [member: string]: unknown;
}

export interface InvoiceRequests {
  /** The same bill issued today. It is stored when the user saves it. */
  'POST hrs/doklad-duplicate': { asks: { readonly hrId: ServerId }; answers: { readonly hr: HrDocument } };
  /** A bill in place of one, with the number of that. */
  'POST hrs/doklad-replace': { asks: { readonly hrId: ServerId }; answers: { readonly hr: HrDocument; readonly oldFa: string } };
  'POST hrs/doklad-uhradeny': {
    asks: { readonly hrId: ServerId; readonly dUhrada: Date | string };
    answers: { readonly id: string; readonly mt: string };
  };
  'DELETE hrs/doklad-delete': { asks: { readonly hrId: ServerId }; answers: { readonly deleted: readonly string[] } };

  // Data servers that keep accounting documents answer these. The practice server has its invoices among the entries.
  'GET doklads': { asks: object; answers: readonly Doklad[] };
  'GET doklads/:id': { asks: Nothing; answers: Doklad };
  'DELETE doklads': { asks: OfMonth; answers: Nothing };

  /** The series of a provider by their names. */
  'GET sequences': { asks: { readonly pzsId: string }; answers: Readonly<Record<string, NumberSeries>> };
  /** The series goes on behind a number that was typed. Answers that number, and the one that comes next. */
  'PATCH sequences': {
    asks: {
      readonly sequenceName: string;
      readonly sequenceResult?: string;
      readonly pattern: string;
      readonly date: string;
      readonly onlyForward?: boolean;
    };
    answers: { readonly result: string; readonly next: string };
  };
  /** The series goes on behind `start`; with `onlyForward` not from further back than it is. */
  'PATCH sequences/setN': {
    asks: {
      readonly pzsId: string | null;
      readonly sequenceName: string;
      readonly sequencePattern: string;
      readonly start: number;
      readonly date: string | undefined;
      readonly onlyForward: boolean | undefined;
    };
    answers: Nothing;
  };
  /** Takes the next number. With `simulate` it is only looked at, and somebody else may get it. */
  'GET sequences/sequence': {
    asks: {
      readonly sequenceName: string;
      readonly sequencePattern: string;
      readonly date: string | undefined;
      readonly start: number;
      readonly perIco: boolean;
      readonly simulate: boolean | undefined;
    };
    answers: string;
  };
  /** Takes numbers of a series, which nobody else gets. A negative count gives the last ones back. */
  'POST sequences/sequence': {
    asks: {
      readonly sequencePattern: string;
      readonly date: string;
      readonly start: number;
      readonly count: number;
      readonly perIco: boolean;
    };
    answers: readonly string[];
  };
}
