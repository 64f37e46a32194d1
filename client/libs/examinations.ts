import { openPrompt } from '#libs/dialogs';
import { sendToServer } from '#libs/send-to-server';
import { SimpleTextForm } from '#resources/components/prompt/simple-text-form.tsx';
import { currentDataForPrint } from '#resources/models/print-data';
import { abortAllDialogs } from '#services/dialogs';

// What pages with the open patient's examinations in the national records ask for.

/** Has the server fetch one examination; it comes as a message. */
export async function qvEzdravieDetailVysetrenia(id: string): Promise<void> {
  abortAllDialogs();
  sendToServer('UI_CALL_EVYSETRENIE', { patient: await currentDataForPrint(true), filter: { IDZaznamuVysetrenia: id } });
}

interface Removal {
  /** A summary needs a reason. */
  readonly kind?: string;
  /** "VER02" declares it invalid. */
  readonly action?: string;
}

async function askReason(header: string): Promise<string | undefined> {
  const value = { label: 'Dôvod:', value: '', textarea: true };
  const { wasCancelled } = await openPrompt({
    header,
    form: { view: SimpleTextForm, fields: { value } },
    isComplete: () => value.value.trim() !== '',
  });
  return wasCancelled ? undefined : value.value;
}

/** Cancels an examination of the open patient. Answers nothing when the user thought better of it, or it could not be sent. */
export async function qvEzdravieVysetrenieRemove(removal: Removal): Promise<true | undefined> {
  const patient = await currentDataForPrint(true); // he may be another one by the time a reason is written
  const reason = removal.kind === 'sumar' ? await askReason(removal.action === 'VER02' ? 'Zneplatniť' : 'Stornovať') : '';
  if (reason === undefined) return undefined;
  return sendToServer('UI_CALL_EVYSETRENIE_REMOVE', { patient, data: { ...removal, ...(reason && { reason }) } }) || undefined;
}
