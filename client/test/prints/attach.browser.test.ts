import type { HostBridge } from 'shared/host';
import type { PrintWindowRequest } from 'shared/print';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { dispatch } from '../../libs/store.ts';
import { execProtocol } from '../../libs/vesk-link.ts';
import { redCuUpdate } from '../../reducers/current-user.ts';
import { redSwitchCurrentPatient, redUpsertPatient } from '../../reducers/patient.ts';
import { withAttachments } from '../../sagas/apis/prints/attach.ts';
import { templatesRepo } from '../../sagas/apis/templates.ts';
import { CI, entry, identity, user } from '../store.ts';
import { show } from '../views/page.tsx';

const opened: (PrintWindowRequest & { qvprint: { src: string; data: { p: object; s: object } } })[] = [];
const sendSync = vi.fn((channel: string, request: never) => {
  if (channel === 'qvOpenPrintWindow') opened.push(request);
  return channel === 'qvPrintGeneratePdf' ? '%PDF-\u00e1' : 'window';
});
const files: File[] = [];

const field = (value: string, props = {}) => ({ value, props });
const message = (id: number, attachments: object, props = {}) => ({
  id,
  order: id,
  props: { type: 'link', ...props },
  value: { label: field('Tavrik'), ...attachments },
});
const withMessages = (...link: object[]) => entry('e1', { data: { link } as never });

beforeEach(async () => {
  opened.length = 0;
  files.length = 0;
  const { store } = await show(null);
  globalThis.host = { sendSync, send: () => {}, on: () => () => {} } as unknown as HostBridge;
  store.dispatch(redCuUpdate({ currentUser: user({ identities: { [CI]: identity(CI) } }) }));
  store.dispatch(redUpsertPatient({ id: 'a', data: { id: 'a', code: '1', lastName: 'Malá' }, sessions: [entry('e1')] }));
  store.dispatch(redUpsertPatient({ id: 'b', data: { id: 'b', code: '2', lastName: 'Veľký' } }));
  store.dispatch(redSwitchCurrentPatient({ patientId: 'a' }));
  vi.spyOn(console, 'error').mockReturnValue();
  vi.spyOn(templatesRepo, 'getByTitle').mockResolvedValue([]);
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (url, init) => {
    if (!String(url).endsWith('attachments/upload-tmp')) return Response.json({ id: 'f1', patientId: 'b', data: {}, ownerId: CI });
    const file = ((init as RequestInit).body as FormData).get('file') as File;
    files.push(file);
    return Response.json({ name: file.name, path: `md://tmp/${file.name}` });
  });
});
afterEach(() => {
  globalThis.host = undefined;
  vi.restoreAllMocks();
});

test('the prints that a message names go with it as files, once, also those that the user has left out of his list', async () => {
  dispatch(redCuUpdate({ currentUser: user({ identities: { [CI]: identity(CI) }, prefs: { reports: { print: ['-Lekárska'] } } }) }));
  const named = { attachment: field('Nález', { propValue: 'nalez' }), attachment1: field('Zrušený', { propValue: 'zruseny' }) };
  const data = await withAttachments(withMessages(message(0, named), message(1, named, { sent: 1 })));
  const [waiting, sent] = data.link ?? [];
  const file = { propFilename: 'nalez.pdf', propFilepath: 'md://tmp/nalez.pdf', propFiletype: 'application/pdf' };
  expect(waiting?.value.attachment?.props).toEqual({ propValue: 'nalez', ...file });
  expect(waiting?.value.attachment1).toEqual(named.attachment1);
  expect(sent?.value).toMatchObject(named);
  expect(new Uint8Array((await files[0]?.arrayBuffer()) ?? new ArrayBuffer())).toEqual(new Uint8Array([37, 80, 68, 70, 45, 225]));
  expect([files.length, opened.map(({ visible, autoPrint }) => [visible, autoPrint])]).toEqual([1, [[false, false]]]);
});

test('a link prints a form for its entry, whoever is open', async () => {
  execProtocol('vesk://print/nalez/f1');
  await vi.waitFor(() => expect(opened).toHaveLength(1));
  expect(opened[0]?.qvprint).toMatchObject({ src: 'nalez', data: { p: { lastName: 'Veľký' }, s: { id: 'f1' } } });
});
