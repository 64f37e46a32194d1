import type { HrDocument } from 'shared/records';
import { beforeEach, expect, test, vi } from 'vitest';
import { servePractice } from '../../../server/test/served-practice.ts';
import { page as colleagueOf, newFolder, type RunningServer, startServer } from '../../../server/test/server-process.ts';
import { sagaFaEdit } from '../../reducers/month.ts';

beforeEach(() => {
  vi.resetModules();
  vi.spyOn(console, 'error').mockReturnValue();
  vi.spyOn(console, 'log').mockReturnValue();
  vi.spyOn(console, 'warn').mockReturnValue();
});

/** An administrator's page, and his colleague's requests to the same server. */
async function start(given?: RunningServer) {
  const server = given ?? (await servePractice());
  const { openPage } = await import('./page.ts');
  const { SectionsEditor } = await import('../../services/sections-editor.ts');
  const page = await openPage(server, 'admin');
  const colleague = await colleagueOf(server, 'admin');
  const answers: ((result: object) => void)[] = [];
  vi.spyOn(SectionsEditor, 'ask').mockImplementation(() => new Promise((answer) => answers.push(answer as never)));
  /** Writes into the form that is shown, and confirms it. */
  const confirm = async (output: object, more = {}) => {
    await vi.waitFor(() => expect(answers).toHaveLength(1));
    answers.pop()?.({ wasCancelled: false, output, ...more });
  };
  const isShown = () => vi.waitFor(() => expect(answers).toHaveLength(1));
  return { page, colleague, isShown, confirm };
}

const field = (value: string) => ({ value, props: {} });
const section = (type: string, id: number, value: object) => ({ id, order: id, props: { type }, value });

test('of two who change an invoice, the second one learns of it; its payment stays noted', async () => {
  const { page, colleague, isShown, confirm } = await start();
  const { id: patientId, code } = (await colleague.call('GET', 'months/list')).body['50419021'].configFa.patient;
  const data = (text: string) => ({
    doklad: [section('doklad', 1, { cs: field('FA1') })],
    riadok: [section('riadok', 2, { text: field(text) })],
  });
  const { id } = await colleague.make('hrs', {
    ...{ patientId, code, type: 'accounting-document', ownerId: 'A10482020@P50419020101', billTo: '0', state: 0 },
    ...{ time: '2026-01-02T10:00:00.000Z', summary: 'Prehliadky', data: data('prvý') },
  });
  const stored = async () => (await colleague.call('GET', `hrs/${id}`)).body as HrDocument;
  const change = (changes: object) => colleague.call('PUT', `patients/${patientId}/hrs/${id}`, changes);

  page.store.dispatch(sagaFaEdit({ _idhr: id }));
  await isShown();
  await colleague.make('hrs/doklad-uhradeny', { hrId: id, dUhrada: '2026-01-05' });
  await confirm(data('druhý'));
  await vi.waitFor(async () => expect((await stored()).data).toEqual(data('druhý')));
  expect(await stored()).toMatchObject({ dUhrada: '2026-01-05T11:00:00.000Z' });

  page.store.dispatch(sagaFaEdit({ _idhr: id }));
  await isShown();
  await change({ data: data('kolegov') });
  await colleague.make('hrs/doklad-uhradeny', { hrId: id, dUhrada: '' });
  await confirm(data('môj'));
  const question = await page.dialog();
  expect(question.model.body).toContain('medzitým zmenil niekto iný');
  question.cancel();
  await isShown(); // with what he has written
  expect((await stored()).data).toEqual(data('kolegov'));
  await confirm(data('môj'));
  await vi.waitFor(async () => (await page.dialog()).ok());
  await vi.waitFor(async () => expect(await stored()).toMatchObject({ data: data('môj'), dUhrada: null }));

  // Both have typed the same number.
  const other = { patientId, code, type: 'accounting-document', ownerId: 'A10482020@P50419020101', data: data('iná') };
  expect((await colleague.call('POST', 'hrs', other)).body.error.message).toBe('Číslo FA1 už má iná faktúra, zadajte iné.');

  // Who is at something else by now isn't called away from it.
  page.store.dispatch(sagaFaEdit({ _idhr: id }));
  await isShown();
  await colleague.call('DELETE', `hrs/doklad-delete?hrId=${id}`);
  await confirm(data('odídený'), { wasCancelled: true, wasNavigatedAway: true });
  const told = await vi.waitFor(
    () => Object.values(page.state().messages.items).find(({ text }) => String(text).includes('neuložila')) ?? expect.fail('not told'),
  );
  (told as { action?: () => void }).action?.();
  await isShown();
  await confirm(data('odídený'));
  const last = await page.dialog();
  expect(last.model.body).toContain('niekto zmazal');
  last.ok();
  await vi.waitFor(async () => expect(await stored()).toMatchObject({ type: 'accounting-document', data: data('odídený') }));
});

test('a page that was without the server learns which months were closed meanwhile', async () => {
  const data = newFolder();
  const server = await startServer(data);
  const { page } = await start(server);
  await vi.waitFor(() => expect(page.actions).toContain('RED_SET_UZAVIERKA_TREE'));
  await server.kill();
  page.actions.length = 0;
  await startServer(data, server.port);
  await vi.waitFor(() => expect(page.actions).toContain('RED_SET_UZAVIERKA_TREE'), 40_000);
});
