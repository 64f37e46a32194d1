import type { DekurzJSON } from 'shared/entry-json';
import type { AppDataProvider } from '../editor.ts';
import type { Section } from '../sections.ts';

export interface MenuItem {
  readonly label: string;
  readonly keyShortcut?: string;
  callback(): void;
}
/** The context menu of the application. */
export interface ContextMenu {
  readonly dropdown?: { close(): void };
  open(
    items: readonly MenuItem[],
    position: { readonly left: number; readonly top: number },
    callbacks: { onOpen?(): void; onClose?(): void },
  ): void;
}

export interface PromptModel {
  readonly body?: string;
  readonly okText?: string;
  /** The label of a line to fill in. What was written there is `data.value` of the output. */
  readonly lineLabel?: string;
}
export interface PromptResult {
  readonly wasCancelled: boolean;
  readonly output?: unknown;
}

/** What the host of an editor gives it. Each may be missing: the editor then goes without. */
export interface EditorServices {
  /** The user's editor preferences. */
  readonly prefs?: Readonly<Record<string, unknown>>;
  readonly contextMenu?: ContextMenu;
  readonly dekurzToText?: (json: DekurzJSON, flag: boolean, labDefinition: unknown) => string;
  readonly busy?: { on(takeFocus?: boolean): void; off(): void };
  /** Keys wait until the promise is kept, and go to where the caret is then. */
  readonly keepTyping?: (place: Promise<unknown>) => void;
  /** The markup of a template or of stored sections, brought up to date by the host. */
  readonly templateToHtml?: (template: object, editor: unknown) => Promise<string>;
  readonly getDomPath?: (element: Element) => readonly string[];
  readonly getStackTrace?: () => unknown;
  readonly prompt?: (model: PromptModel) => Promise<PromptResult>;
  /** The application's data by name. */
  readonly appData?: Readonly<Record<string, AppDataProvider | undefined>>;
}

export interface EditorOptions {
  /** The section types that the editor knows; without them the whole catalogue. */
  sections?: readonly Section[] | undefined;
  /** Only the types with these codes. */
  readonly limitSections?: readonly string[] | undefined;
  /** What the empty editor shows. */
  placeholder?: string | undefined;
  disableInsertSection?: boolean | undefined;
  disableRemoveSection?: boolean | undefined;
  disableMoveSection?: boolean | undefined;
  disableHistorySearch?: boolean | undefined;
  /** Sections get track ids, by which the server follows them. */
  trackSections?: boolean | undefined;
  /** Less important fields show in the current section only. */
  collapseSectionsMode?: boolean | undefined;
}
