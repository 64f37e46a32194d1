import type { MessageAction } from 'shared/md';
import type { InspectModel } from '#resources/components/inspect.tsx';
import { Prompt, type PromptModel, type PromptOutput } from '#resources/components/prompt.tsx';
import { MessageDialog, type MessageDialogModel } from '#resources/navigation/components/message-dialog.tsx';
import { type DialogResult, openDialog } from '#services/dialogs';

export type PromptResult = DialogResult<PromptOutput>;

/** Opens the general dialog: a text with buttons, and a form if there is one. */
export const openPrompt = (model: PromptModel): Promise<PromptResult> => openDialog(Prompt, model);

/** Shows a text. Answers what came of it when the user confirmed, nothing when he left; without `hasOk` he can only leave. */
export async function uiPrompt(body: string, options: PromptModel = {}): Promise<PromptResult | undefined> {
  const result = await openPrompt({ body, hasOk: false, ...options });
  return result.wasCancelled ? undefined : result;
}

/** A question to be answered with yes or no. */
export async function simpleConfirmDialog(body: string, header = 'Otázka'): Promise<boolean> {
  return !(await openPrompt({ header, body })).wasCancelled;
}

/** Shows developers what a value holds. Builds for use are without it. */
export async function uiInspect(model: InspectModel): Promise<PromptResult | undefined> {
  if (!import.meta.env.DEV) return undefined;
  const { Inspect } = await import('#resources/components/inspect.tsx');
  const result = await openDialog(Inspect, model);
  return result.wasCancelled ? undefined : result;
}

/** Shows one message with its actions; the chosen one is the output. */
export const openMessageDialog = (model: MessageDialogModel): Promise<DialogResult<MessageAction>> => openDialog(MessageDialog, model);
