import { letterPerByte } from 'shared/letter-per-byte';
import { createError, normalizeError } from '#libs/errors';
import { documentsAreLocal, qvDocumentsRefresh } from '#libs/plugin-data';
import { handleErrorFromApi } from '#libs/report-error';
import { dispatch } from '#libs/store';
import { qvOpenPdf, qvSaveToDisk } from '#libs/window-functions';
import { redAddUiMessage } from '#reducers/messages';
import { apiS, path } from '#services/endpoints';

export interface MailAttachment {
  /** The file's name. */
  readonly fn?: string | undefined;
  readonly patientId?: string | undefined;
  readonly patientCode?: string | undefined;
}

async function store(file: Blob, { fn = 'priloha', patientId, patientCode }: MailAttachment): Promise<void> {
  if (!patientCode || documentsAreLocal()) throw createError('Prílohu nie je kam uložiť.');
  const response = await apiS.upload(path`attachments/upload/${patientCode}`, {
    file: new File([file], fn, { type: file.type }),
    ...(patientId && { patientId }),
  });
  if (!response.ok) throw await normalizeError(response);
  dispatch(redAddUiMessage({ text: 'Príloha bola uložená k pacientovi', severity: 1, autoremove: 10_000 }));
  await qvDocumentsRefresh(patientCode);
}

/** What came with a mail that the server has received is kept on this computer, read, or put with the patient's documents. */
export async function qvMailAttachmentAction(action: string, ids: string | readonly string[], about: MailAttachment = {}): Promise<void> {
  if (!['download', 'pdf', 'store'].includes(action)) return;
  try {
    const { patientId } = about;
    const file = await apiS.download(path`customs/mail-attachment`, { action, id: [ids].flat(), patientId });
    const content = new Uint8Array(await file.arrayBuffer());
    if (action === 'download') qvSaveToDisk([{ fn: about.fn ?? 'priloha', content }]);
    else if (action === 'pdf') qvOpenPdf(btoa(letterPerByte(content)), { base64: true });
    else await store(file, about);
  } catch (error) {
    await handleErrorFromApi('qvMailAttachmentAction', error);
  }
}
