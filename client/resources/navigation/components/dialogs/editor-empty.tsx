import { type ChoiceAction, ChoiceDialog, type ChoiceModel } from '#resources/navigation/components/dialogs/choice.tsx';
import type { DialogProps } from '#services/dialogs';

/** Asks what is to become of an entry without content. */
export function EditorEmpty({ model, dialog }: DialogProps<ChoiceModel, ChoiceAction>) {
  return (
    <ChoiceDialog model={model} dialog={dialog}>
      <p>Prázdny dekurz sa nedá uložiť. Musíte ho vymazať alebo doplniť jeho obsah.</p>
      <p>
        <b>Chcete zmazať tento dekurz?</b>
      </p>
    </ChoiceDialog>
  );
}
