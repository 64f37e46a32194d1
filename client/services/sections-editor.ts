import type { DekurzJSON } from 'shared/entry-json';
import type { PrinterProfile } from 'shared/print';
import type { BuiltQuery, QueryBuilderConfig } from 'shared/query-builder';
import type { RenderMode } from 'zavuvavez/data';
import type { EditorServices } from 'zavuvavez/editor-multi/services';
import type { Section } from 'zavuvavez/sections';
import { createCbNavigateTo } from '#libs/callback-repo';
import type { UserAction } from '#libs/user-action';
import { navigateBack } from '#services/router';

/** What the user left on the page, however he left it. */
export interface SectionsOutput {
  /** Nothing when the request had no sections. */
  readonly output?: DekurzJSON | undefined;
  /** Nothing when none was asked for. */
  readonly query?: BuiltQuery | undefined;
  /** What was chosen beside the sections. */
  readonly opts?: { readonly printerProfile?: PrinterProfile };
}

/** Where a print goes, of those that the user keeps for it. */
export interface PrinterRequest {
  readonly printId: string;
  readonly data: PrinterProfile;
}

/** What an invoice has beside its sections. The form writes into it. */
export interface InvoiceHead {
  time: string;
  /** What was typed as its day is none: nothing is confirmed before it is corrected. */
  isTimeWrong?: boolean;
  summary: string;
  readonly owner: string;
}

/** The form while it is on the page. */
export interface SectionsForm {
  getValue(): DekurzJSON;
  /** Waits for a code that was typed last and is still being looked up. */
  settled(): Promise<void>;
  /** Fills the form anew. The subtitle names what is in it. */
  setValue(value: DekurzJSON, subtitle: string): void;
}

export interface SectionsEditorResult extends SectionsOutput {
  readonly wasCancelled: boolean;
  /** The user is elsewhere already: nobody may lead him back. */
  readonly wasNavigatedAway?: boolean;
  /** The name of the action that ended the request, unless it was the confirmation. */
  readonly action?: string | undefined;
}

/** A further way to end the request: the result bears its name. */
export interface SectionsAction extends Omit<UserAction, 'callback'> {
  readonly id: string;
  /** In place of the end: the user stays at the form. */
  readonly run?: () => void;
  /** It stands first, and a click on the speed dial runs it. */
  readonly isDefault?: boolean;
}

export interface SectionsRequest {
  readonly title?: string;
  readonly subtitle?: string;
  readonly sections?: readonly Section[];
  readonly value?: DekurzJSON;
  readonly mode?: RenderMode;
  /** The application's data for sections and fields, by name. */
  readonly appData?: NonNullable<EditorServices['appData']>;
  readonly disableInsertSection?: boolean;
  readonly disableRemoveSection?: boolean;
  readonly disableMoveSection?: boolean;
  /** False: the form is confirmed by one of the actions alone. */
  readonly hasOk?: boolean;
  readonly labelOk?: string;
  readonly labelCancel?: string;
  readonly actions?: readonly SectionsAction[];
  /** What keeps the form from being confirmed, by that action if it is one. The user is led to the field, and stays. */
  readonly findProblem?: (output: DekurzJSON, action?: string) => { readonly field: string; readonly text: string } | undefined;
  /** A line above the form. */
  readonly message?: { readonly severity: number; readonly text: string };
  /** A filter under the form. */
  readonly queryBuilder?: QueryBuilderConfig;
  /** The user also chooses the printer. */
  readonly printerProfile?: PrinterRequest;
  /** The form is an invoice. Who leaves it for another page gets what was written, too. */
  readonly invoice?: InvoiceHead;
  /** Opens a menu of stored settings at the button that the page has for it. */
  readonly showActions?: (form: SectionsForm, anchor: Element) => void;
  readonly onAttached?: (form: SectionsForm) => void;
}

export interface PendingRequest {
  readonly options: SectionsRequest;
  readonly settle: (result: SectionsEditorResult) => void;
  /** Whether the user has written anything; the page tells once it shows the form. */
  isFilled?: () => boolean;
  /** Lets him go on with it. */
  focus?: () => void;
  /** What is on the page now. */
  read?: () => SectionsOutput;
}

/** How a request ends when its user goes elsewhere. An invoice is saved with what he has written. */
const left = ({ options: { invoice }, read }: PendingRequest): SectionsEditorResult => ({
  wasCancelled: true,
  wasNavigatedAway: true,
  ...(invoice && read?.()),
});

let pending: PendingRequest | undefined;
const listeners = new Set<() => void>();

function set(next: PendingRequest | undefined): void {
  pending = next;
  for (const listener of listeners) listener();
}

/**
 * Lets the user fill in a few sections on a page of their own, in place of a dialog: an appointment, the settings of a print, a mask.
 * One request at a time; a newer one ends it.
 */
export const SectionsEditor = {
  pending: (): PendingRequest | undefined => pending,
  subscribe(listener: () => void): () => void {
    listeners.add(listener);
    return () => void listeners.delete(listener);
  },

  /** Ends a request, unless it is over already. */
  end(request: PendingRequest, result: SectionsEditorResult): void {
    if (pending !== request) return;
    set(undefined);
    request.settle(result);
  },

  /** The same for one whose page is left. */
  leave(request: PendingRequest): void {
    if (pending === request) SectionsEditor.end(request, left(request));
  },

  /** Answers what came of it. The caller leads the user away from the page, unless he has gone himself. */
  async ask(options: SectionsRequest): Promise<SectionsEditorResult> {
    const earlier = pending;
    let settle = (_result: SectionsEditorResult) => {};
    const answer = new Promise<SectionsEditorResult>((resolve) => {
      settle = resolve;
    });
    const request: PendingRequest = { options, settle };
    const end = earlier && left(earlier);
    set(request);
    if (end) earlier.settle(end);
    const { title: id } = options;
    // An entry that can't be left keeps the user where he is.
    const cbDone = (failure: unknown) => failure && SectionsEditor.end(request, { wasCancelled: true, wasNavigatedAway: true });
    createCbNavigateTo('editor', { id }, cbDone)();
    return answer;
  },

  /** The same, and the user finds himself where he was before. Answers nothing unless he has confirmed. */
  async open(options: SectionsRequest): Promise<SectionsEditorResult | undefined> {
    const result = await SectionsEditor.ask(options);
    if (!result.wasNavigatedAway) navigateBack();
    return result.wasCancelled ? undefined : result;
  },
};
