import type { ComponentType, MouseEvent, ReactNode } from 'react';
import { loadPart } from '#libs/report-error';
import { type DialogController, type DialogResult, openDialog } from '#services/dialogs';

/** A field of a prompt's form. What is typed is written into `value`. */
export interface PromptField {
  readonly label?: string;
  value?: unknown;
  readonly textarea?: boolean;
}
export type PromptFields = Readonly<Record<string, PromptField>>;

/** Shows the fields of a form and writes what is typed into their `value`. */
export type PromptForm = ComponentType<{ readonly fields: PromptFields }>;

export interface PromptOutput {
  readonly data: Readonly<Record<string, unknown>>;
}

type PromptController = DialogController<PromptOutput>;

export interface PromptModel {
  readonly header?: string;
  /** A text is HTML. */
  readonly body?: ReactNode;
  readonly hasOk?: boolean;
  readonly okText?: string;
  readonly hasCancel?: boolean;
  readonly cancelText?: string;
  readonly focusCancel?: boolean;
  readonly cancelFloatRight?: boolean;
  /** Offers the text in a window of its own, in place of the dialog, or does what the function says. */
  readonly hasOpenInNewWin?: boolean | ((event: MouseEvent, dialog: PromptController, body: ReactNode) => void);
  readonly openInNewWinText?: string;
  readonly cssClass?: string;
  readonly form?: { readonly view: PromptForm; readonly fields: PromptFields };
  /** Whether what is filled in will do. Until then the dialog can't be confirmed. */
  readonly isComplete?: () => boolean;
  /** Runs in place of closing. */
  readonly callbackOk?: (event: Event, dialog: PromptController) => void;
  /** Takes what is scanned while the dialog is open, where none of its fields does. */
  readonly onCode?: (code: string) => void;
}

export type PromptResult = DialogResult<PromptOutput>;

/** Opens the general dialog: a text with buttons, and a form if there is one. */
export const openPrompt = (model: PromptModel): Promise<PromptResult> => openDialog('general', model);

/** Shows a text. Answers what came of it when the user confirmed, nothing when he left; without `hasOk` he can only leave. */
export async function uiPrompt(body: string, options: PromptModel = {}): Promise<PromptResult | undefined> {
  const result = await openPrompt({ body, hasOk: false, ...options });
  return result.wasCancelled ? undefined : result;
}

/** A question to be answered with yes or no. */
export async function simpleConfirmDialog(body: string, header = 'Otázka'): Promise<boolean> {
  return !(await openPrompt({ header, body })).wasCancelled;
}

let TextForm: PromptForm | undefined;

/** The form of `askText`. Once it is there the question comes at once, and no letter of the answer gets elsewhere. */
export async function loadTextForm(): Promise<PromptForm> {
  const loaded = await import('#resources/components/prompt/simple-text-form.tsx');
  TextForm = loaded.SimpleTextForm;
  return TextForm;
}

/** Has the user write a text. Answers nothing when he left. */
export async function askText(header: string, field: Omit<PromptField, 'value'>, isRequired = false): Promise<string | undefined> {
  const view = TextForm ?? (await loadPart(loadTextForm));
  if (!view) return undefined;
  const value = { ...field, value: '' };
  const { wasCancelled } = await openPrompt({
    header,
    form: { view, fields: { value } },
    ...(isRequired && { isComplete: () => value.value.trim() !== '' }),
  });
  return wasCancelled ? undefined : value.value;
}

export interface InspectModel extends Omit<PromptModel, 'body'> {
  readonly json: unknown;
}

/** Shows developers what a value holds. Builds for use are without it. */
export async function uiInspect(model: InspectModel): Promise<PromptResult | undefined> {
  if (!import.meta.env.DEV) return undefined;
  const loaded = await loadPart(() => import('#resources/components/inspect.tsx'));
  const result = loaded && (await openDialog(loaded.Inspect, model));
  return result?.wasCancelled ? undefined : result;
}
