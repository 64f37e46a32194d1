import type { DekurzJSON } from 'shared/entry-json';
import type { HrHelper } from 'shared/hr-helper';
import type { PrinterProfile, PrintWindowOptions, QvPrint } from 'shared/print';
import type { BuiltQuery } from 'shared/query-builder';
import type { SearchItem, SearchPayload } from 'shared/search-result';
import type { CurrentUserState } from '#reducers/current-user';
import type { StoreState } from '#reducers/index';
import type { PrintData } from '#resources/models/print-data';
import type { SectionsForm, SectionsRequest } from '#services/sections-editor';

/** What an availability test gets when the entry before the user is hidden from him. */
export interface RestrictedData {
  readonly restricted: PrintData;
  readonly p?: undefined;
  readonly s?: undefined;
  readonly sc?: undefined;
  readonly u?: undefined;
}

export interface AvailabilityContext {
  /** Over the entry before the user. */
  readonly hrHelper?: HrHelper | undefined;
  readonly cStore: StoreState;
  readonly cu: CurrentUserState;
}

/** True: never listed. A text: the reason, shown to who asks for everything with "*". */
export type Disabled = boolean | string | undefined;

export interface Availability {
  /** One of `reportPriorities`. */
  readonly priority?: number;
  /** One of `reportTypes`. */
  readonly type?: number;
  readonly message?: { readonly text: string; readonly severity?: number };
  readonly disabled?: Disabled;
  /** Its settings are asked for first: something that it needs isn't known yet. */
  readonly forceSetup?: boolean;
}

/** When a settings value is asked for: one of `cLifeCycle`. */
export type LifeCycle = string;

/** What was set for a print. */
export interface PrintSetup {
  readonly value?: DekurzJSON | undefined;
  /** The filter, for prints that ask for one. */
  readonly query?: (Pick<BuiltQuery, 'rules'> & Partial<BuiltQuery>) | null | undefined;
}

export interface SetupDefinition extends Omit<SectionsRequest, 'value'> {
  readonly value?: DekurzJSON;
  readonly allowPresets?: boolean;
  /** Begins with `value` each time. */
  readonly dontSave?: boolean;
  readonly modifyValueBefore?: (value: DekurzJSON | undefined, data: unknown, step: LifeCycle, current?: DekurzJSON) => Promise<DekurzJSON>;
  readonly modifyValueAfter?: (value: DekurzJSON | undefined, data: unknown) => Promise<DekurzJSON>;
  readonly onDetached?: (form: SectionsForm) => void;
  readonly onSubmit?: (output: DekurzJSON | undefined) => Promise<void>;
}

/** The stored settings of one print, for one use. */
export interface Configurator {
  loadValue(preset?: string, config?: DekurzJSON): Promise<unknown>;
  getConfigJson(data: unknown, preset?: string, config?: DekurzJSON, step?: LifeCycle): Promise<PrintSetup>;
  getConfigData(data: unknown): Promise<PrintSetup & { readonly opts?: { readonly printerProfile?: PrinterProfile | null } }>;
}

/** How a search, a menu or the setup dialog wants a print to run. */
export interface FollowParams {
  readonly preset?: string;
  readonly config?: DekurzJSON;
  readonly autoprint?: boolean;
}

/** The report's page, and what it gets beside the patient, the entry and the user. */
export interface PrintPayload extends SearchPayload {
  readonly src?: string;
  readonly printWindowName?: string;
  readonly role?: QvPrint['role'];
  readonly maximize?: boolean;
  /** The patient's entries and summary, too. */
  readonly _includeHistory?: boolean;
  /** Entries also as HTML. */
  readonly _dataToHtml?: boolean;
  /** Collects what the page needs. False or an error ends the print: the user has been told. */
  readonly mergeDataOnExecFn?: (
    item: PrintItem,
    data: Readonly<Record<string, unknown>>,
    setup: PrintSetup,
    configurator: Configurator | undefined,
  ) => Promise<Readonly<Record<string, unknown>> | false | Error>;
  readonly modifyQvPrint?: (print: QvPrint, options: Readonly<Record<string, unknown>>) => Promise<QvPrint>;
  readonly href?: string;
  readonly [option: string]: unknown;
}

/** A form, report or action as it is declared: one line of the registry. */
export interface PrintDescriptor {
  readonly id?: string;
  readonly title: string;
  readonly altTitle?: string;
  readonly code?: string;
  /** Found only by this first word. */
  readonly searchBy?: string;
  /** Asked at every letter that is typed: answers at once, without the server. */
  readonly isDisabled?: (data: PrintData | RestrictedData, context: AvailabilityContext) => Disabled | Availability;
  readonly setup?: {
    readonly editorDef: (title: string, data: unknown, step: LifeCycle) => SetupDefinition;
    readonly storageKey?: true;
    readonly editorData?: (item: PrintItem) => Promise<unknown>;
  };
  readonly forceSetup?: boolean;
  readonly enableProfile?: boolean;
  readonly autoPrint?: boolean;
  readonly printWindowWidth?: number;
  readonly enableExport?: boolean;
  readonly actionOverrides?: Readonly<Record<string, { readonly label?: string; readonly icon?: string }>>;
  readonly payloadSlim?: PrintPayload;
  /** Runs in place of a print window. */
  readonly executeReport?: (item: PrintItem) => Promise<void>;
}

type ErrorCallback = (text: string) => void;

/** A print that the search found, ready to run. */
export interface PrintItem extends SearchItem {
  readonly id?: string;
  readonly classId: 'print' | 'action';
  readonly displayName: string;
  readonly payloadSlim?: PrintPayload;
  readonly priority: number;
  readonly disabled?: boolean;
  readonly actionOverrides?: PrintDescriptor['actionOverrides'];
  readonly actionFn?: (item?: PrintItem, onError?: ErrorCallback, isExport?: boolean, step?: LifeCycle) => Promise<void>;
  readonly exportFn?: (item?: PrintItem, onError?: ErrorCallback, step?: LifeCycle) => Promise<void>;
  /** Opens the settings; the result names the action that was chosen there. */
  readonly setupFn?: (item: PrintItem, actions: SectionsRequest['actions']) => Promise<SetupResult>;
  readonly forceSetup?: boolean;
  /** The user has just been asked: it runs with what he has said. */
  readonly wasAsked?: boolean;
  readonly enablePrinterProfile?: boolean;
  readonly autoPrint?: boolean;
  readonly printWindowWidth?: number;
  readonly _getConfigurator?: (item: PrintItem) => Configurator;
  /** What the print is made of: set by the search that found it. */
  readonly _data?: PrintData & { readonly export?: boolean };
  readonly _followParams?: FollowParams;
  readonly _printerProfile?: PrinterProfile | false;
  readonly printWindowOptions?: Partial<PrintWindowOptions>;
}

export interface SetupResult {
  readonly wasCancelled: boolean;
  readonly action?: string | undefined;
  readonly opts?: { readonly printerProfile?: PrinterProfile | null };
  readonly _followParams?: FollowParams;
}
