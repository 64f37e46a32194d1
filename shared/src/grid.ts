import type { QueryBuilderConfig } from './query-builder.ts';

// Tables of the practice in a window of their own: what collects the rows describes here how they are shown, and what can be done with them.

/** By the names of the columns. Members that begin with "_" aren't shown: actions and filters read them. */
export type GridRow = Readonly<Record<string, unknown>>;

/** A sign in place of a text. */
export interface GridMark {
  readonly icon: 'check_circle';
  readonly color: string;
  /** What it says, for who can't tell the colours apart. */
  readonly title: string;
}

/** A cell that is searched for something else than it shows. Whatever a cell holds is text, never markup. */
export interface GridCell {
  readonly value: string | GridMark;
  readonly search: string | number;
}

export interface GridColumn {
  readonly label?: string;
  readonly hide?: boolean;
  readonly width?: number;
  readonly align?: 'left' | 'right';
  readonly withTime?: boolean;
  readonly maxlength?: number;
  /** How the column is searched: by a date, by a number, by the items of a list, or by one of some values. Else by words. */
  readonly filter?: {
    readonly type?: 'date' | 'integer';
    readonly split?: string;
    readonly input?: 'select';
    readonly values?: readonly string[];
  };
}

/** A choice of prepared filters. Without a query it shows every row. */
interface PresetFilter {
  readonly name: string;
  readonly options: readonly { readonly value: string | null; readonly label: string; readonly query?: string }[];
}

/** Members of a row that go with an action; a pair says under which name. */
export type RowMembers = readonly (string | readonly [member: string, sentAs: string])[];

/** The cell changes to the other one of two values. */
interface ToggleValue {
  readonly action: 'toggleValue';
  readonly field: string;
  readonly values: readonly [string, string];
}

interface ActionBase {
  readonly name: string;
  readonly label: string;
  /** The user goes on in the program's main window, unless this is false. */
  readonly focusMainWindow?: boolean;
  readonly loadAnimation?: boolean;
  /** Asked first. */
  readonly confirm?: string;
  /** A condition over the row, such as "row._hrState == 0". */
  readonly isAvailable?: string;
  /** What becomes of the row once the server has it so. */
  readonly rowActions?: readonly ('remove' | 'reload' | ToggleValue)[];
}

export type GridAction = ActionBase &
  (
    | {
        /** Puts an action of the UI page's store. */
        readonly type: 'msgToUi';
        readonly params: {
          readonly msg: string;
          readonly payload?: Readonly<Record<string, unknown>>;
          /** True: the rows that are shown, whole. */
          readonly data?: RowMembers | true;
          readonly onVisibleRows?: boolean;
        };
      }
    | {
        readonly type: 'requestToMd';
        readonly params: { readonly url: string; readonly type: 'POST' | 'PUT' | 'DELETE'; readonly data?: RowMembers };
        /** Asked first; the answers are sent by the names of the filters. */
        readonly queryBuilder?: QueryBuilderConfig;
      }
    | {
        /** Opens the patient, and there the row's entry. */
        readonly type: 'openPatient';
        readonly params: {
          readonly fromRow: true;
          readonly editSession?: boolean;
          readonly follow: string;
          readonly context: string;
          readonly contextParams?: Readonly<Record<string, unknown>>;
        };
      }
    | { readonly type: 'openSession'; readonly params: { readonly fromRow: true; readonly targetMode?: string } }
  );

/** What is shown below a row: an entry, rendered by the UI page. */
interface DetailFunction {
  readonly type: 'renderHr';
  readonly auto: true;
  readonly renderer?: 0 | 1 | 2;
  readonly sections?: string;
  readonly params: { readonly data: RowMembers };
}

export interface GridDefinition {
  readonly label: string;
  /** What the rows were narrowed down to when they were asked for: on paper and in a file the table looks like the whole one else. */
  readonly only?: string;
  readonly columnSearch?: boolean;
  readonly fields: Readonly<Record<string, GridColumn>>;
  readonly filter?: readonly PresetFilter[];
  /** The rows can be searched with the filter builder, too. */
  readonly queryBuilder?: boolean;
  readonly rowId?: string;
  readonly order?: readonly (readonly [column: string, direction: 'asc' | 'desc'])[];
  readonly detailView?: boolean;
  readonly detailFn?: DetailFunction;
  /** By their names, of which several actions may have the same. Without it all of them. */
  readonly detailActions?: readonly string[];
  readonly defaultAction?: string;
  /** The page offers to open the entry of a row unless this is set. */
  readonly noHrActions?: boolean;
  readonly gridActions?: readonly GridAction[];
  readonly actions?: readonly GridAction[];
}

export interface Grid {
  readonly data: readonly GridRow[];
  readonly def: GridDefinition;
}

// --- Spreadsheets of this computer

/** Dates are ISO texts. */
export type SheetCell = string | number | boolean;

export interface GridSheet {
  readonly id: string;
  readonly label: string;
  readonly printId?: string;
  readonly rowCount?: number;
  readonly filepath: string;
  /** When the file was changed last. */
  readonly ts: string;
  readonly def?: Readonly<Record<string, unknown>>;
}

export interface SheetGrid {
  /** What the file beside the spreadsheet says of this sheet. */
  readonly def?: Readonly<Record<string, unknown>>;
  readonly currentSheet: string;
  readonly data: { readonly data: readonly Readonly<Record<string, SheetCell>>[]; readonly schema: readonly { readonly name: string }[] };
  readonly sheets: readonly GridSheet[];
}
