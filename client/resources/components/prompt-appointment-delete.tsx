import { Button } from '@mantine/core';
import { formatDate } from 'shared/dates';
import type { Appointment } from 'shared/md';
import { Dialog } from '#resources/components/dialog.tsx';
import type { DialogProps } from '#services/dialogs';

/** Asks before an appointment is deleted. One that a section of an entry has made may take that with it. */
export function PromptAppointmentDelete({
  model: { appointment },
  dialog,
}: DialogProps<{ readonly appointment: Appointment }, { readonly sync: boolean }>) {
  const { start, title, ref } = appointment;
  const isLinked = Boolean(ref?.sync && ref.hrId);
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
      {/* Terms of five minutes lie close together, and none comes back. */}
      <p>
        <b>{[start && formatDate(new Date(start), 'DD.MM. HH:mm'), title].filter(Boolean).join(' ')}</b>
      </p>
      {isLinked && <p>Tento termín je napojený na záznam pacienta.</p>}
      <p>Ste si istý, že chcete zmazať termín?</p>
    </Dialog>
  );
}
