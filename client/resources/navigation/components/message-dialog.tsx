/*
 * Builds the row of buttons for a message and hands the choice to the dialog. The offered actions
 * come into the array first; downloading, the table and cancelling are then put in front of them
 * one by one, so the full row reads Zrušiť, Prezerať, Stiahnuť and then the actions.
 */
import { Button } from '@mantine/core';
import type { ReactNode } from 'react';
import type { MessageAction, UiMessage } from 'shared/md';
import { isOffered } from '#libs/message-buttons';
import { eventAggregator } from '#libs/page-events';
import { dispatch } from '#libs/store';
import { sagaHandleDownload } from '#reducers/messages';
import { Dialog } from '#resources/components/dialog.tsx';
import { Html } from '#resources/components/html.tsx';
import { type DialogProps, type DialogResult, openDialog } from '#services/dialogs';

export interface MessageDialogModel extends Pick<UiMessage, 'id' | 'hasCancel' | 'actions' | 'download' | 'grid'> {
  /** A text is HTML. */
  readonly body?: ReactNode;
  readonly className?: string;
}

interface DialogButton {
  readonly title: string;
  readonly focus?: boolean | undefined;
  readonly run: () => void;
}

/** One message with everything that can be done about it. The chosen action is the dialog's output; it runs elsewhere. */
export function MessageDialog({ model, dialog }: DialogProps<MessageDialogModel, MessageAction>) {
  const { id, body = '', className, hasCancel = true, actions = [], download, grid } = model;
  const buttons: DialogButton[] = actions.filter(isOffered).map((action) => ({
    title: action.title,
    focus: action.focus,
    // An execute gets the dialog and has to close it itself if it should close; otherwise the
    // action becomes the output.
    run: () => (action.execute ? action.execute(dialog) : dialog.ok(action)),
  }));
  const offer = (title: string, run: () => void) => buttons.unshift({ title, focus: true, run });
  if (download) {
    offer('Stiahnuť', () => {
      dispatch(sagaHandleDownload(model));
      dialog.ok();
    });
  }
  if (grid) {
    offer('Prezerať', () => {
      // The id is left out when there is none, rather than set to undefined.
      eventAggregator.publish('message_open', { ...(id !== undefined && { id }), grid });
      dialog.ok();
    });
  }
  if (hasCancel) offer('Zrušiť', () => dialog.cancel());
  // The offers all ask for the focus, so the last in the row that asks wins: an action with focus
  // before Stiahnuť, that before Prezerať, and Zrušiť when nothing else asks. Zrušiť then has the
  // focus but not the filled look.
  const focused = buttons.findLast(({ focus }) => focus);

  const footer = buttons.map((button) => (
    <Button
      key={button.title}
      variant={button === focused && button.title !== 'Zrušiť' ? 'filled' : 'default'}
      data-focus={button === focused || undefined}
      onClick={button.run}
    >
      {button.title}
    </Button>
  ));
  return (
    <Dialog dialog={dialog} className={className} footer={footer.length > 0 && footer}>
      {typeof body === 'string' ? <Html text={body} /> : body}
    </Dialog>
  );
}

/** Shows one message with its actions; the chosen one is the output. */
export const openMessageDialog = (model: MessageDialogModel): Promise<DialogResult<MessageAction>> => openDialog(MessageDialog, model);
