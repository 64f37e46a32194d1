/*
 * Puts a row of tabs and their pages into the body of a MessageDialog, which adds the buttons and
 * gives the result. The index of the pressed tab is the only state here. A page that isn't current
 * is hidden, not unmounted, so what its components hold outlasts a change of tab.
 */
import './inspector-dialog.css';
import { type ReactNode, useState } from 'react';
import type { MessageAction } from 'shared/md';
import { MessageDialog, type MessageDialogModel } from '#resources/navigation/components/message-dialog.tsx';
import type { DialogProps } from '#services/dialogs';

export interface InspectorModel extends Omit<MessageDialogModel, 'body'> {
  /**
   * A title is also the React key and part of the page's id, so no two in one dialog may be equal.
   */
  readonly tabs: readonly { readonly title: string; readonly content: ReactNode }[];
}

/** Several pages, one of them shown, with what can be done about them. */
export function InspectorDialog({ model: { tabs, ...message }, dialog }: DialogProps<InspectorModel, MessageAction>) {
  const [current, pickTab] = useState(0);
  const body = (
    <>
      <div role="tablist" className="inspector-tabs">
        {tabs.map(({ title }, index) => (
          <button key={title} type="button" role="tab" aria-selected={index === current} onClick={() => pickTab(index)}>
            {title}
          </button>
        ))}
      </div>
      {tabs.map(({ title, content }, index) => (
        <div key={title} id={`${title}div`} role="tabpanel" aria-label={title} hidden={index !== current}>
          {content}
        </div>
      ))}
    </>
  );
  return <MessageDialog model={{ ...message, body }} dialog={dialog} />;
}
