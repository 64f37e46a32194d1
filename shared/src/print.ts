// What a print consists of on its way from the page that collects it to the window that shows it.

/** How an identity prints one form on one printer. */
export interface PrinterProfile {
  readonly profileId?: string | null;
  /** The printer's name in the system; without one the default printer is meant. */
  readonly printerId?: string | null;
  /** Shift of the printout to the right and downwards, in mm. */
  readonly x?: number | null;
  readonly y?: number | null;
  /** As typed: "3", or "2+" for two copies on one sheet. */
  readonly copies?: string | number;
  readonly compact?: boolean;
  readonly eco?: boolean;
  readonly fontSize?: string | number;
}

/** Pictures of the practice on its prints, as addresses that hold them. */
export interface PrintPictures {
  readonly stamp?: string;
  readonly logo?: string;
}

/** "printable" has a print menu, "grid" only shows, "web-link" is an outside page that never reaches the host. */
export type PrintRole = 'printable' | 'grid' | 'viewer' | 'web-link';

/** What a report page gets as `qvprint` before its scripts run. Nothing secret of the user is in it. */
export interface QvPrint {
  /** The page is drawn by `<src>.report.js`. */
  readonly src: string;
  readonly printTitle: string;
  readonly printWindowName?: string;
  readonly role?: PrintRole;
  /** `p` is the patient, `s` the entry, `u` the user; beside them what this print collects and is asked for. */
  readonly data: Readonly<Record<string, unknown>>;
  readonly autoPrint?: boolean;
  readonly printerProfile?: PrinterProfile | false;
  readonly currentGlobalProfile?: string | null;
  readonly isAdmin?: boolean;
  /** The data server's address for requests. */
  readonly baseUrl?: string;
  readonly [member: string]: unknown;
}

/** Whose print it is: for names of files, the patient's documents and mails. */
export interface PrintInfo {
  readonly nameDetail?: string;
  readonly code?: string;
  /** The patient's id, then that of the entry if one is printed. */
  readonly ids?: readonly string[];
  readonly email?: string;
  readonly com?: unknown;
}

export interface PrintWindowOptions {
  /** Windows of one name take each other's place. */
  readonly name: string;
  /** "Tlač - " and the print's title. */
  readonly title: string;
  readonly printTitle?: string;
  readonly role?: PrintRole;
  readonly visible?: boolean;
  /** One that is open already stays behind the window in which the user may be typing. */
  readonly isBehind?: boolean;
  readonly maximize?: boolean;
  readonly width?: number;
  /** "semi": three quarters of the screen. */
  readonly size?: string;
  /** The page prints by itself. */
  readonly autoPrint?: boolean;
  readonly deviceName?: string | null;
  readonly printerProfile?: PrinterProfile | false;
  readonly currentGlobalProfile?: string | null;
  readonly info?: PrintInfo;
  /** Id or label of an item of the print menu that runs by itself. */
  readonly runMenu?: string;
  readonly runMenuExitAfter?: boolean;
}

/**
 * A window that shows a report, HTML that another print page has made, or with the role "web-link" an outside page. The last
 * two reach neither host nor page.
 */
export type PrintWindowRequest = PrintWindowOptions &
  (
    | { readonly qvprint: QvPrint }
    | { readonly content: string }
    | { readonly body: string; readonly style?: string }
    | { readonly href: string }
  );

/** The page that every report is drawn in, beside the scripts of the reports; relative to the UI page. */
export const REPORT_PAGE = 'data/reports/print.html';

/** In the page that opened a report in a plain browser: what the report is given, by the name of its window. */
export type GivePrint = (windowName: string) => QvPrint | undefined;

export interface PrintAll {
  readonly printWindowName?: string;
  readonly deviceName?: string | null;
  readonly copiesCount?: number | string;
  /** One copy, and the window stays. */
  readonly quickPrint?: boolean;
  readonly autoPrint?: boolean;
}

/** One part of a page that is printed with a question after each. */
export interface PrintPart {
  readonly partIdx: number;
  readonly partsCount: number;
  /** The question after this part. */
  readonly message?: string;
  readonly opts: PrintAll & { readonly partInfo?: { readonly skipEmpty: boolean | null; readonly hasContent: boolean } };
}

/** What became of it: the page shows the next part, or closes. */
export interface PrintedPart extends PrintPart {
  readonly printWindowName: string;
  readonly cancel?: true;
}

export interface PrintAsPdf {
  readonly html: string;
  readonly pdfSettings?: {
    readonly format?: string;
    readonly orientation?: 'portrait' | 'landscape';
    readonly openNewWindow?: boolean;
    readonly [setting: string]: unknown;
  };
  readonly options?: {
    readonly autoPrint?: boolean;
    readonly printerProfile?: PrinterProfile;
    readonly inspectLastPosition?: boolean;
    /** The page has more to print: no other print may take its place. */
    readonly goesOn?: boolean;
    readonly devicePixelRatio?: number;
  };
}

export interface PrintedAsPdf {
  readonly close: boolean;
  /** Where the last line of the last page stands, in mm from the top. */
  readonly posTop?: number;
}

/**
 * What a print page asks the page "main" over the host's bus has this member beside its own fields. The answer is the event
 * "re:" with the request's name, sent only to the window that asked.
 */
export interface PrintPageRequest {
  readonly requestId: string;
}

export interface PrintPageAnswer {
  readonly requestId: string;
  readonly data?: unknown;
}
