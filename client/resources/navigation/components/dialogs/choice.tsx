import { Button } from '@mantine/core';
import type { ReactNode } from 'react';
import { Dialog } from '#resources/components/dialog.tsx';
import { Html } from '#resources/components/html.tsx';
import type { DialogController } from '#services/dialogs';

export interface ChoiceAction {
  readonly id: string;
  readonly title: string;
  readonly focus?: boolean;
}

export interface ChoiceModel {
  readonly title: string;
  readonly actions?: readonly ChoiceAction[];
  readonly hasCancel?: boolean;
  /** HTML below the dialog's own words. */
  readonly body?: string;
}

interface ChoiceProps {
  readonly model: ChoiceModel;
  readonly dialog: DialogController<ChoiceAction>;
  readonly children: ReactNode;
}

/** A question with a button for each answer. The chosen one is the dialog's output. */
export function ChoiceDialog({ model, dialog, children }: ChoiceProps) {
  const { title, actions = [], hasCancel = false, body } = model;
  const focused = actions.findLast(({ focus }) => focus);
  const footer = (
    <>
      {hasCancel && (
        <Button variant="default" data-focus={!focused || undefined} onClick={() => dialog.cancel()}>
          Zrušiť
        </Button>
      )}
      {actions.map((action) => (
        <Button
          key={action.id}
          variant={action === focused ? 'filled' : 'default'}
          data-focus={action === focused || undefined}
          onClick={() => dialog.ok(action)}
        >
          {action.title}
        </Button>
      ))}
    </>
  );
  return (
    <Dialog dialog={dialog} header={title} footer={footer}>
      {children}
      {body && <Html text={body} />}
    </Dialog>
  );
}
