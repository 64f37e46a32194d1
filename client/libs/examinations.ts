import { askText } from '#libs/dialogs';
import { sendToServer } from '#libs/send-to-server';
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

/** Cancels an examination of the open patient. Answers nothing when the user thought better of it, or it could not be sent. */
export async function qvEzdravieVysetrenieRemove(removal: Removal): Promise<true | undefined> {
  const patient = await currentDataForPrint(true); // he may be another one by the time a reason is written
  const header = removal.action === 'VER02' ? 'Zneplatniť' : 'Stornovať';
  const reason = removal.kind === 'sumar' ? await askText(header, { label: 'Dôvod:', textarea: true }, true) : '';
  if (reason === undefined) return undefined;
  return sendToServer('UI_CALL_EVYSETRENIE_REMOVE', { patient, data: { ...removal, ...(reason && { reason }) } }) || undefined;
}
