import { Button } from '@mantine/core';
import type { Appointment } from 'shared/md';
import { Dialog } from '#resources/components/dialog.tsx';
import type { DialogProps } from '#services/dialogs';

/** Asks before an appointment is deleted. One that a section of an entry has made may take that with it. */
export function PromptAppointmentDelete({
  model: { appointment },
  dialog,
}: DialogProps<{ readonly appointment: Appointment }, { readonly sync: boolean }>) {
  const isLinked = Boolean(appointment.ref?.sync && appointment.ref.hrId);
  const footer = (
    <>
      <Button variant="default" onClick={() => dialog.cancel()}>
        Zrušiť
      </Button>
      {isLinked && (
        <Button variant="default" onClick={() => dialog.ok({ sync: true })}>
          Termin aj sekciu
        </Button>
      )}
      <Button data-focus onClick={() => dialog.ok({ sync: false })}>
        {isLinked ? 'Len termín' : 'Potvrdiť'}
      </Button>
    </>
  );
  return (
    <Dialog dialog={dialog} footer={footer}>
      {isLinked && <p>Tento termín je napojený na záznam pacienta.</p>}
      <p>Ste si istý, že chcete zmazať termín?</p>
    </Dialog>
  );
}
