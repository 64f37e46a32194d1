/** Names and values of a found item for programs. */
export interface SearchPayload {
  readonly ids?: Readonly<Record<string, unknown>>;
  readonly props?: Readonly<Record<string, unknown>>;
}

/** One item that a search source found. */
export interface SearchItem {
  /** The class of results: it decides over icon and actions. */
  readonly classId: string;
  readonly sourceId?: string;
  /** In local sources the source's name, "/" and the record's id. */
  readonly itemId: string;
  readonly displayName?: string;
  readonly displayCode?: string;
  /** Short codes beside the name. */
  readonly displayCode1?: string;
  readonly displayCode2?: string;
  readonly displaySubtitle?: string;
  readonly displayDesc1?: string;
  readonly displayDesc2?: string;
  /** Further values by name; "name-hover" holds the tooltip of "name". */
  readonly displayProps?: Readonly<Record<string, unknown>>;
  readonly payloadSlim?: SearchPayload;
  /** Runs when the user chooses an item of a local source. */
  readonly actionFn?: () => Promise<void>;
  readonly [extra: string]: unknown;
}

/** What every search source answers. */
export interface SearchResult {
  readonly sources: readonly {
    readonly src: string;
    /** False when there are more items than the source gave. */
    readonly all: boolean;
  }[];
  readonly items: readonly SearchItem[];
  /** What the user is told of a failed search, and what a program knows of it. */
  readonly error?: string;
  readonly errorDetail?: string;
  readonly queryInfo?: readonly string[];
}
