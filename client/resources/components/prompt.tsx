import { Button } from '@mantine/core';
import { type MouseEvent, useReducer, useState } from 'react';
import type { PromptModel, PromptOutput } from '#libs/dialogs';
import { openContentInNewWin } from '#libs/open-url';
import { Dialog } from '#resources/components/dialog.tsx';
import { Html } from '#resources/components/html.tsx';
import type { DialogProps } from '#services/dialogs';

/** The general dialog: a text, an own form if there is one, and up to three buttons. */
export function Prompt({ model, dialog }: DialogProps<PromptModel, PromptOutput>) {
  const { header, body, hasOk = true, okText = 'Potvrdiť', hasCancel = true, cancelText = 'Zrušiť', form } = model;
  const { focusCancel, hasOpenInNewWin, openInNewWinText = 'Vlastné okno' } = model;
  const [fields] = useState(form?.fields ?? {});
  const [, drawAgain] = useReducer((times: number) => times + 1, 0);
  const isIncomplete = () => model.isComplete?.() === false;

  const onOk = (event: Event) => {
    if (isIncomplete()) return;
    // What can't be read must not be taken for an empty field.
    const wrong = (event.target as Element | null)?.closest('.dialog')?.querySelector<HTMLElement>('[aria-invalid="true"]');
    if (wrong) return wrong.focus();
    if (model.callbackOk) model.callbackOk(event, dialog);
    else dialog.ok(form && { data: Object.fromEntries(Object.entries(fields).map(([name, { value }]) => [name, value])) });
  };
  const onOpenInNewWin = (event: MouseEvent) => {
    if (typeof hasOpenInNewWin === 'function') return hasOpenInNewWin(event, dialog, body);
    dialog.cancel();
    openContentInNewWin(String(body));
  };
  const focusesCancel = hasCancel && (focusCancel || !hasOk);
  const ownWindow = hasOpenInNewWin && (
    <Button key="window" variant="default" className="apart" onClick={onOpenInNewWin}>
      {openInNewWinText}
    </Button>
  );
  const cancel = hasCancel && (
    <Button key="cancel" variant="default" data-focus={(!form && focusesCancel) || undefined} onClick={() => dialog.cancel()}>
      {cancelText}
    </Button>
  );
  const ok = hasOk && (
    <Button
      key="ok"
      disabled={isIncomplete()}
      data-focus={(!form && !focusesCancel) || undefined}
      onClick={({ nativeEvent }) => onOk(nativeEvent)}
    >
      {okText}
    </Button>
  );
  const buttons = [ownWindow, ...(model.cancelFloatRight ? [ok, cancel] : [cancel, ok])].filter(Boolean);
  return (
    <Dialog dialog={dialog} header={header} className={model.cssClass} footer={buttons.length > 0 && buttons} onSubmit={form && onOk}>
      {typeof body === 'string' ? <Html text={body} /> : body}
      {form && (
        <div className="form" onInput={drawAgain}>
          <form.view fields={fields} />
        </div>
      )}
    </Dialog>
  );
}
