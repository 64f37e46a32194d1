import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { handleE2Ui } from '../../libs/host-messages.ts';
import { refreshMessageButtons } from '../../libs/message-buttons.ts';
import { openWindowBridge } from '../../libs/window-bridge.ts';
import { primusOpen } from '../../reducers/app.ts';
import { redAddUiMessage, redSetMessagesButtons } from '../../reducers/messages.ts';
import { redSwitchCurrentPatient } from '../../reducers/patient.ts';
import { sagaSearchEmit } from '../../reducers/search.ts';
import { apiS } from '../../services/endpoints.ts';
import { show } from './page.tsx';

test('only pages of our own and of the data server are listened to', async () => {
  await show(<input aria-label="RČ" />);
  openWindowBridge();
  const open = vi.spyOn(window, 'open').mockReturnValue(null);
  const tell = (origin: string) =>
    window.dispatchEvent(new MessageEvent('message', { origin, data: { action: 'pdfPrint', pdf: 'JVBERg==' } }));
  tell('https://elsewhere.sk');
  expect(open).not.toHaveBeenCalled();
  tell(location.origin);
  expect(open).toHaveBeenCalledOnce();

  // Nobody's data are offered for the next patient.
  (page.getByLabelText('RČ').element() as HTMLElement).focus();
  expect(page.getByLabelText('RČ').element().getAttribute('autocomplete')).toBe('off');
});

test('a page cancels an examination when there is a reason, and learns whether it did', async () => {
  const { store, dispatched } = await show(null);
  store.dispatch(primusOpen());
  openWindowBridge();
  const answers: unknown[] = [];
  const source = { postMessage: ({ res }: { readonly res: unknown }) => answers.push(res) } as unknown as Window;
  const ask = () => {
    const data = { action: 'evysetrenieRemove', payload: { kind: 'sumar', action: 'VER02', id: 7 } };
    window.dispatchEvent(
      Object.defineProperty(new MessageEvent('message', { origin: location.origin, data }), 'source', { value: source }),
    );
  };
  ask();
  await expect.element(page.getByRole('dialog', { name: 'Zneplatniť' })).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await vi.waitFor(() => expect(answers).toEqual([undefined]));
  ask();
  await expect.element(page.getByLabelText('Dôvod:')).toHaveFocus();
  await userEvent.keyboard(' {Control>}{Enter}{/Control}omyl{Control>}{Enter}{/Control}');
  await vi.waitFor(() => expect(answers).toEqual([undefined, true]));
  const sent = dispatched().filter(({ type }) => type === 'SAGA_REALTIME_MESSAGE_SEND');
  expect(sent).toMatchObject([{ payload: { msg: 'UI_CALL_EVYSETRENIE_REMOVE', data: { data: { id: 7, reason: ' omyl' } } } }]);
});

test('what came with a mail is put with the documents of the patient who was chosen, and a failure is no success', async () => {
  const { dispatched } = await show(null);
  openWindowBridge();
  const { qvMailAttachmentAction } = window as unknown as Outside;
  const about = { fn: 'nález.pdf', patientId: 'a', patientCode: '4711' };
  const download = vi.spyOn(apiS, 'download').mockResolvedValue(new Blob(['%PDF']));
  const upload = vi
    .spyOn(apiS, 'upload')
    .mockResolvedValueOnce(Response.json({}, { status: 507 }))
    .mockResolvedValue(Response.json({}));
  vi.spyOn(apiS, 'ask').mockResolvedValue({});
  const texts = () => dispatched().flatMap((action) => (redAddUiMessage.match(action) ? [action.payload.text] : []));
  await qvMailAttachmentAction('store', 'm1', about);
  expect(texts()).not.toContain('Príloha bola uložená k pacientovi');
  await qvMailAttachmentAction('store', 'm1', about);
  expect(texts()).toContain('Príloha bola uložená k pacientovi');
  expect(download.mock.calls[1]).toEqual(['customs/mail-attachment', { action: 'store', id: ['m1'], patientId: 'a' }]);
  const [folder, { file, patientId }] = upload.mock.calls[1] as unknown as [string, { file: File; patientId: string }];
  expect([folder, patientId, file.name, await file.text()]).toEqual(['attachments/upload/4711', 'a', 'nález.pdf', '%PDF']);
});

test('a printed form is put with the files of the patient whose it is, and shown once it is there', async () => {
  const { dispatched } = await show(null);
  const open = vi.spyOn(window, 'open').mockClear().mockReturnValue(null);
  const upload = vi
    .spyOn(apiS, 'upload')
    .mockClear()
    .mockResolvedValueOnce(Response.json({}, { status: 507 }))
    .mockResolvedValue(Response.json({ files: { file: { path: 'md://4711/nález.pdf' } } }));
  const texts = () => dispatched().flatMap((action) => (redAddUiMessage.match(action) ? [action.payload.text] : []));
  const payload = { code: '4711', patientId: 'a', fileName: 'nález.pdf', data: '%PDF-\u00e1', openFile: true };
  handleE2Ui({ type: 'patient-add-file', payload });
  await vi.waitFor(() => expect(texts()).toEqual([expect.stringContaining('sa nepodarilo pridať')]));
  expect(open).not.toHaveBeenCalled();
  handleE2Ui({ type: 'patient-add-file', payload });
  await vi.waitFor(() => expect(open).toHaveBeenCalledOnce());
  expect(texts()[1]).toBe('K pacientovi <b>4711</b> pribudlo: nález.pdf');
  const [folder, { file, patientId }] = upload.mock.calls[1] as unknown as [string, { file: File; patientId: string }];
  expect([folder, patientId, file.name, new Uint8Array(await file.arrayBuffer()).at(-1)]).toEqual([
    'attachments/upload/4711',
    'a',
    'nález.pdf',
    0xe1,
  ]);
});

type Outside = Record<'qvMailAttachmentAction' | 'qvPatientLiekovaKarta' | 'qvPatientOverviewAction', (...given: unknown[]) => unknown>;

test('an overview gets the medication card of the open patient only, and opens another patient when the user agrees', async () => {
  const { store, dispatched } = await show(null);
  openWindowBridge();
  const { qvPatientLiekovaKarta, qvPatientOverviewAction } = window as unknown as Outside;
  store.dispatch(redSwitchCurrentPatient({ patientId: 'a' }));
  store.dispatch(redSetMessagesButtons(refreshMessageButtons([], 'patient')));
  expect(qvPatientLiekovaKarta('a')).toBe(false);
  const data = [{ liek: 'PARALEN' }];
  store.dispatch(redAddUiMessage({ id: 'x|DajLiekovuKartu', text: 'karta', grid: { data } }));
  expect([qvPatientLiekovaKarta('a'), qvPatientLiekovaKarta('b')]).toEqual([data, false]);

  const searches = () => dispatched().filter(sagaSearchEmit.match);
  const ask = () => qvPatientOverviewAction({ action: 'openPatient', payload: { query: '@pacient 2', follow: 'open-session' } });
  void ask();
  await expect.element(page.getByText('Je potrebné nahrať dáta iného pacienta. Pokračovať ?')).toBeVisible();
  await userEvent.keyboard('{Escape}');
  expect(searches()).toEqual([]);
  void ask();
  await userEvent.click(page.getByRole('button', { name: 'Potvrdiť' }));
  await vi.waitFor(() => expect(searches()).toMatchObject([{ payload: { query: '@pacient 2', follow: 'open-session' } }]));
});
