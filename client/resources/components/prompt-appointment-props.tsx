import '../../styles/prompt-appointment-props.css';
import { Button } from '@mantine/core';
import { useEffect, useState } from 'react';
import type { AppointmentType } from '#reducers/appointments';
import { Dialog } from '#resources/components/dialog.tsx';
import type { DialogProps } from '#services/dialogs';

export interface AppointmentProps {
  readonly type?: string | null | undefined;
  readonly display?: number | undefined;
  readonly style?: number | undefined;
}

interface Choice {
  readonly id: string | number;
  readonly label: string;
  readonly className?: string;
}

const DISPLAYS: readonly Choice[] = [
  { id: 1, label: 'základné' },
  { id: 0, label: 'nezobrazuje meno' },
];
const STYLES: readonly Choice[] = Array.from({ length: 18 }, (_, id) => ({ id, label: String(id), className: `style-${id}` }));

/** Type, display and colour of an appointment, a click each. However it is closed, what was chosen holds. */
export function PromptAppointmentProps({
  model,
  dialog,
}: DialogProps<AppointmentProps & { readonly types: readonly AppointmentType[] }, AppointmentProps>) {
  const { types, ...given } = model;
  const [chosen, setChosen] = useState<AppointmentProps>(given);
  const close = () => dialog.ok(chosen);
  useEffect(() => {
    const onPointer = ({ target }: Event) => (target as Element).closest('.prompt-appointment-props') || dialog.ok(chosen);
    document.addEventListener('pointerdown', onPointer);
    return () => document.removeEventListener('pointerdown', onPointer);
  }, [dialog, chosen]);

  const row = (label: string, choices: readonly Choice[], value: unknown, choose: (choice: Choice) => void) => (
    <fieldset>
      <legend>{label}</legend>
      {choices.map((choice) => (
        <button
          key={choice.id}
          type="button"
          className={choice.className}
          aria-pressed={String(choice.id) === String(value ?? '')}
          onClick={() => choose(choice)}
        >
          {choice.label}
        </button>
      ))}
    </fieldset>
  );
  const sorted = types.toSorted((one, other) => one.label.localeCompare(other.label));
  const footer = (
    <Button data-focus onClick={close}>
      Zatvoriť
    </Button>
  );
  return (
    <Dialog dialog={dialog} header="Rýchla úprava objednania" className="prompt-appointment-props" footer={footer} onCancel={close}>
      {row('Typ objednania:', sorted, chosen.type, ({ id }) => {
        const { display, style } = types.find((type) => type.id === id) ?? {};
        setChosen({ ...chosen, type: String(id), ...(display !== undefined && { display }), ...(style !== undefined && { style }) });
      })}
      {row('Zobrazenie:', DISPLAYS, chosen.display, ({ id }) => setChosen({ ...chosen, display: Number(id) }))}
      {row('Štýl:', STYLES, chosen.style, ({ id }) => setChosen({ ...chosen, style: Number(id) }))}
    </Dialog>
  );
}
