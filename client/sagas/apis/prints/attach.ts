import type { DekurzJSON, DekurzSectionRecord } from 'shared/entry-json';
import { hasLeft } from 'shared/sending';
import { createError, normalizeError } from '#libs/errors';
import type { SessionRecord } from '#reducers/patient';
import { reportPrintFailure } from '#sagas/apis/prints/execute';
import { apiS, path } from '#services/endpoints';

// A message to the patient can name prints of its entry. They go with it as PDFs, made when the entry is closed.

type Fields = DekurzSectionRecord['value'];

/** The hidden window that the prints are drawn in. */
const WINDOW = 'attachment';

async function toPdf(printId: string, hrId: string): Promise<Uint8Array<ArrayBuffer>> {
  const { printsApi } = await import('#sagas/apis/prints/index');
  // Also one that the user has left out of his list.
  const hints = { id: { op: null, val: printId }, s: { op: null, val: 'a,s' } };
  const { items } = await printsApi.search({ words: [], hints }, { hrId });
  const [item] = items;
  if (!item?.actionFn) throw createError(`the entry has no print "${printId}"`);
  await item.actionFn({ ...item, printWindowOptions: { name: WINDOW, visible: false } }, undefined, false, 'loadSilent');
  const pdf = globalThis.host?.sendSync('qvPrintGeneratePdf', { name: WINDOW });
  if (!pdf) throw createError(`the print "${printId}" gave no PDF`);
  return Uint8Array.from(pdf, (letter) => letter.charCodeAt(0));
}

/** Answers where the server keeps the file until the message goes out. */
async function upload(name: string, pdf: Uint8Array<ArrayBuffer>): Promise<Readonly<Record<string, string>>> {
  const type = 'application/pdf';
  const response = await apiS.upload(path`attachments/upload-tmp`, { file: new File([pdf], name, { type }) });
  if (!response.ok) throw await normalizeError(response);
  const file = (await response.json()) as { readonly name: string; readonly path: string };
  return { propFilename: file.name, propFilepath: file.path, propFiletype: type };
}

async function withFiles(value: Fields, hrId: string): Promise<Fields> {
  const fields = { ...value };
  for (const [name, field] of Object.entries(value)) {
    const printId = name.startsWith('attachment') && field.props.propValue;
    if (!printId) continue;
    try {
      const file = await upload(`${printId}.pdf`, await toPdf(String(printId), hrId));
      fields[name] = { ...field, props: { ...field.props, ...file } };
    } catch (error) {
      await reportPrintFailure(field.value, error);
    }
  }
  return fields;
}

/** The content of the entry with the files of its messages. One that can't be made is told, and holds up nothing else. */
export async function withAttachments({ id, data = {} }: Pick<SessionRecord, 'id' | 'data'>): Promise<DekurzJSON> {
  if (!globalThis.host || !id || !data.link) return data;
  const link: DekurzSectionRecord[] = [];
  for (const section of data.link) {
    link.push(hasLeft(section) ? section : { ...section, value: await withFiles(section.value, id) });
  }
  return { ...data, link };
}
