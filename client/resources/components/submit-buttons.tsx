import { Button } from '@mantine/core';
import type { DialogController } from '#services/dialogs';

interface SubmitButtonsProps {
  readonly dialog: DialogController<never>;
  readonly label: string;
  readonly isReady: boolean;
  readonly onSubmit: () => void;
}

/** The footer of a dialog that is filled in: leaves it, or does what it is for, as Ctrl+Enter does. */
export const SubmitButtons = ({ dialog, label, isReady, onSubmit }: SubmitButtonsProps) => (
  <>
    <Button variant="default" onClick={() => dialog.cancel()}>
      Zrušiť
    </Button>
    <Button title="Ctrl+Enter" disabled={!isReady} onClick={onSubmit}>
      {label}
    </Button>
  </>
);
