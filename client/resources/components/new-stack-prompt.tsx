import { Button } from '@mantine/core';
import { Dialog } from '#resources/components/dialog.tsx';
import type { DialogProps } from '#services/dialogs';

export interface NewStackModel {
  /** Only those who are done go. */
  readonly onYes: () => void;
  readonly onNo: () => void;
}

/** Asks whom of the waiting room is to be removed. */
export function NewStackPrompt({ model: { onYes, onNo }, dialog }: DialogProps<NewStackModel, undefined>) {
  const choose = (run: () => void) => () => {
    run();
    dialog.ok();
  };
  const footer = (
    <>
      <Button variant="default" onClick={() => dialog.cancel()}>
        Zrušiť
      </Button>
      <Button variant="default" onClick={choose(onNo)}>
        Vymaž všetko
      </Button>
      <Button data-focus onClick={choose(onYes)}>
        Vymaž len vybavených
      </Button>
    </>
  );
  return (
    <Dialog dialog={dialog} footer={footer}>
      Vyberte si či chcete vymazať všetko, alebo len vybavených pacientov.
    </Dialog>
  );
}
