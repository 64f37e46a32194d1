import { type ChoiceAction, ChoiceDialog, type ChoiceModel } from '#resources/navigation/components/dialogs/choice.tsx';
import type { DialogProps } from '#services/dialogs';

export interface RefusedModel extends ChoiceModel {
  /** Which record it is, and whose. */
  readonly record: string;
  readonly reason: string;
  /** Where the text goes when it is kept. */
  readonly place?: string | undefined;
}

/** Asks what is to become of changes that the server refuses for good. */
export function SaveRefused({ model, dialog }: DialogProps<RefusedModel, ChoiceAction>) {
  const { record, reason, place } = model;
  return (
    <ChoiceDialog model={model} dialog={dialog}>
      <p>
        <b>{record}</b>
      </p>
      <p>{reason}</p>
      {place && <p>{place}</p>}
    </ChoiceDialog>
  );
}
