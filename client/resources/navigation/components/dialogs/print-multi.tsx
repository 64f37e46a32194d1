import './print-multi.css';
import { Button } from '@mantine/core';
import { useReducer, useRef } from 'react';
import { Dialog } from '#resources/components/dialog.tsx';
import { Html } from '#resources/components/html.tsx';
import type { DialogProps } from '#services/dialogs';

/** What the buttons of the dialog get. */
export interface PrintMultiProxy {
  cancel(): void;
  readonly items: readonly PrintRow[];
  /** Shows the rows as they are now. */
  redraw(): void;
}

/** One print. The dialog writes into it whether it is to take part. */
export interface PrintRow {
  readonly label: string;
  readonly subtitle?: string | undefined;
  readonly subtitleCssClass?: string | undefined;
  cssClass?: 'frozen' | undefined;
  include: boolean;
  readonly printId?: string | undefined;
  readonly actions: readonly { readonly label: string; readonly icon: string; readonly do: (proxy: PrintMultiProxy) => void }[];
}

interface PrintMultiAction {
  readonly id: string;
  readonly title: string;
  readonly help?: string;
  /** In place of closing. */
  readonly execute?: (proxy: PrintMultiProxy) => Promise<void>;
}

export interface PrintMultiModel {
  readonly title: string;
  readonly body?: string | undefined;
  readonly items: readonly PrintRow[];
  readonly actions: readonly PrintMultiAction[];
}

/** Lets the user choose from several prints: each of its own, or all that are ticked. */
export function PrintMulti({ model, dialog }: DialogProps<PrintMultiModel, PrintMultiAction>) {
  const { title, body, items, actions } = model;
  const [, redraw] = useReducer((times: number) => times + 1, 0);
  const isRunning = useRef(false);
  const proxy: PrintMultiProxy = { cancel: dialog.cancel, items, redraw };

  const choose = async (action: PrintMultiAction) => {
    if (!action.execute) return dialog.ok(action);
    if (isRunning.current) return; // a second Enter must not print everything again
    isRunning.current = true;
    await action.execute(proxy).finally(() => {
      isRunning.current = false;
    });
  };
  const footer = actions.map((action, index) => (
    <Button
      key={action.id}
      title={action.help}
      variant={action.execute ? 'filled' : 'default'}
      className={action.execute ? 'apart' : ''}
      data-focus={index === 0 || undefined}
      onClick={() => void choose(action)}
    >
      {action.title}
    </Button>
  ));
  return (
    <Dialog dialog={dialog} className="print-multi" header={title} footer={footer}>
      {body && <Html text={body} />}
      <ul>
        {items.map((row, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the rows stay as they are
          <li key={index} className={row.cssClass}>
            {row.actions.map(({ label, icon, do: run }) => (
              <button
                key={label}
                type="button"
                className="icon"
                title={label}
                aria-label={`${label}: ${row.label}`}
                onClick={() => run(proxy)}
              >
                {icon}
              </button>
            ))}
            <label>
              <input
                type="checkbox"
                checked={row.include}
                onChange={({ target }) => {
                  row.include = target.checked;
                  redraw();
                }}
              />
              <span>
                {row.label}
                <small className={row.subtitleCssClass}>{row.subtitle}</small>
              </span>
            </label>
          </li>
        ))}
      </ul>
    </Dialog>
  );
}
