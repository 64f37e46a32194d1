import type { QueryHint } from '../clever-data/search-query.ts';
import type { Nothing } from '../requests.ts';
import type { SearchItem, SearchResult } from '../search-result.ts';

// The search over the server's records, its code lists and its manual.

/** What free terms are looked for. */
export interface WantedTerm {
  readonly type?: string | undefined;
  readonly typeText?: string | undefined;
  /** The key of the calendar. */
  readonly cal?: string | undefined;
  /** Minutes. */
  readonly duration?: number | undefined;
  /** The hours of the practice, such as "07:00". */
  readonly minTime?: string | undefined;
  readonly maxTime?: string | undefined;
}

export interface SearchOptions {
  /** The most items of a source that the user wants to see. */
  readonly searchGlobalLimit?: unknown;
  /** What he has typed. */
  readonly rawQuery?: unknown;
  /** By "hore" or "dole" the order that is asked for. */
  readonly special?: Readonly<Record<string, QueryHint>> | undefined;
  readonly context?: WantedTerm;
}

/** Items by code list and code. */
export type CodeSystemItems = Readonly<Record<string, Readonly<Record<string, SearchItem>>>>;

export interface SearchRequests {
  /** Each text names its own sources: `@liek ibalgin atc="M01"`. */
  'GET search/multi': {
    asks: { readonly queries: readonly string[]; readonly opts: SearchOptions & { readonly calleeId: string | undefined } };
    answers: SearchResult;
  };
  /** Searches the manual. */
  'GET kb': { asks: { readonly query: string }; answers: SearchResult };
  'GET terminology/codesystem/:list/entity/:key': { asks: Nothing; answers: SearchItem };
  /** Items named as "list/code"; those that aren't there are missing in the answer. */
  'POST terminology/codesystem/entities': { asks: { readonly entity: readonly string[] }; answers: CodeSystemItems };
  /** The versions of the code lists. */
  'GET customs/meta': { asks: Nothing; answers: Readonly<Record<string, { readonly version: string }>> };
}
