type Values = Readonly<Record<string, unknown>>;

/** Names and values of a found item for programs. */
export interface SearchPayload {
  readonly ids?: Values;
  readonly props?: Values;
}

/** One item that a search source found. */
export interface SearchItem {
  /** The record itself, of items that bring it along. */
  readonly itemData?: unknown;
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
  readonly displayProps?: Values;
  readonly payloadSlim?: SearchPayload;
  /** What was loaded later to enrich the result. */
  readonly info?: unknown;
  /** Runs when the user chooses an item of a local source. */
  readonly actionFn?: () => Promise<void>;
  readonly [extra: string]: unknown;
}

export const idsOf = ({ payloadSlim }: Pick<SearchItem, 'payloadSlim'>): Values => payloadSlim?.ids ?? {};
export const propsOf = ({ payloadSlim }: Pick<SearchItem, 'payloadSlim'>): Values => payloadSlim?.props ?? {};

/** What every search source answers. */
export interface SearchResult {
  readonly sources: readonly {
    readonly src: string;
    /** False when there are more items than the source gave. */
    readonly all: boolean;
    /** What was typed may still become any of the items: Enter takes none of them. */
    readonly isUnsure?: boolean;
  }[];
  readonly items: readonly SearchItem[];
  /** What the user is told of a failed search, and what a program knows of it. */
  readonly error?: string;
  readonly errorDetail?: string;
  readonly queryInfo?: readonly string[];
}

// --- How the server wants its classes of results shown ----------------------------------------------------------------

/** One value for all, or by what is shown; "*" stands for all others. */
export type ByValue = string | Readonly<Record<string, string>>;

export interface FieldOptions {
  /** Fields with a look of their own: "ztatuz" and "comment". */
  readonly data?: { readonly plugin?: string };
  readonly label?: string | false;
  /** A Material icon after ":"; the label is its tooltip. */
  readonly labelIcon?: string;
  /** A heading above the field in the detail; false sets it apart. */
  readonly labelAbove?: string | false;
  /** Shown for a value that is there, but empty. */
  readonly default?: unknown;
  readonly cssClass?: ByValue;
  readonly mapValue?: ByValue;
  readonly mapValueHover?: ByValue;
  readonly format?: 'date' | 'YesNo' | 'date-time';
  readonly labelYes?: string;
  readonly labelNo?: string;
}

export interface ShownFields {
  readonly title?: string;
  /** Adds every member of the item itself. */
  readonly all?: boolean;
  /** Paths into the item in their order, or true: by label. */
  readonly positions: readonly string[] | true;
  readonly fields: Readonly<Record<string, FieldOptions>>;
}

export interface ClassOptions {
  /** The fields of a row in the list, and those of the detail; true shows everything. */
  readonly props?: ShownFields | true;
  readonly detail?: ShownFields | true;
  /** Tooltips of a row: `st` its subtitle, `desc1`, `desc2`, `dn` the name, `c1` and `c2` its codes. */
  readonly legend?: Readonly<Record<string, string>>;
}
