import { setTimeout as pause } from 'node:timers/promises';
import type { HrDocument } from 'shared/records';
import { beforeEach, expect, test, vi } from 'vitest';
import { newFolder } from '../../../server/test/server-process.ts';
import type { Page } from './page.ts';
import { type Call, type Fate, startUnreliable } from './unreliable.ts';

vi.mock('../../configs/saga.ts', async (original) => {
  const { default: config } = await original<typeof import('../../configs/saga.ts')>();
  return { default: { ...config, debounce: { ...config.debounce, watchForChangesToSaveToMd: { signal: 50, timeout: 300 } } } };
});

// Every test has a page of its own, with a new store and new models.
beforeEach(() => {
  vi.resetModules();
  vi.spyOn(console, 'error').mockReturnValue();
});

async function practice() {
  const line = await startUnreliable(newFolder());
  const modules = await import('./page.ts');
  const page = await modules.openPage(line.url);
  const patient = await page.newPatient('1');
  await page.open(patient.id);
  const { id: token } = await line.server.login();
  const stored = async (path: string) => (await line.server.call('GET', `/api/${path}`, { token })).body;
  const entries = async (): Promise<HrDocument[]> => stored(`patients/${patient.id}/hrs`);
  const texts = async () => (await entries()).map(modules.textOf).sort();
  const allSaved = () => vi.waitFor(() => expect(page.pending()).toEqual([]), 10_000);
  return { ...modules, line, page, patient, stored, entries, texts, allSaved };
}

const isSave = ({ method, path }: Call) => (method === 'POST' || method === 'PUT') && path.startsWith('patients');
const errorsOf = (page: Page) => page.messages().map(({ id, text }) => [id, text]);

/** Writes an entry that the server has, and answers its store key. */
async function savedEntry({ page, allSaved }: Awaited<ReturnType<typeof practice>>, text: string) {
  page.newEntry();
  page.write(text);
  await allSaved();
  return page.state().patient.currentPatientSession ?? '';
}

test('what the doctor writes is on the server, and again after a restart', async () => {
  const { line, page, patient, stored, texts, allSaved } = await practice();
  page.newEntry();
  page.write('bolesti hlavy');
  page.patient.edit('telephone', '+421905111222');
  await allSaved();
  await line.restart();
  expect([await texts(), (await stored(`patients/${patient.id}`)).telephone]).toEqual([['bolesti hlavy'], '+421905111222']);
});

test('a failed save waits for its turn while other records are written', async () => {
  const its = await practice();
  const { line, page, texts, allSaved } = its;
  const first = await savedEntry(its, 'prvý');
  const second = await savedEntry(its, 'druhý');
  const firstId = page.state().patient.sessions[its.patient.id]?.items[first]?.id;

  line.fate = ({ path }) => (path.endsWith(`/${firstId}`) ? 'refused' : 'answered');
  page.openEntry(first);
  await vi.waitFor(() => expect(page.written()).toBe('prvý'));
  page.write('prvý, doplnený');
  page.openEntry(second);
  await vi.waitFor(() => expect(page.written()).toBe('druhý'));
  const other = await page.newPatient('2');
  await page.open(other.id, false, true);
  await vi.waitFor(() => expect(errorsOf(page)).toEqual([[expect.stringMatching(/^session_/), 'Server je zaneprázdnený']]));
  expect(await texts()).toEqual(['druhý', 'prvý']);

  line.fate = () => 'answered';
  page.newEntry();
  page.write('tretí');
  await allSaved();
  expect([await texts(), errorsOf(page)]).toEqual([['druhý', 'prvý, doplnený'], []]);
});

test('what is typed while a save is under way is saved after it', async () => {
  const { line, page, texts, allSaved } = await practice();
  line.fate = async (call): Promise<Fate> => {
    if (isSave(call)) await pause(150);
    return 'answered';
  };
  page.newEntry();
  page.write('a');
  await vi.waitFor(() => expect(line.calls.filter(isSave)).toHaveLength(2)); // with the patient himself
  page.write('ab');
  const { postToMd } = await import('../../sagas/apis/md-post.ts');
  const { run } = page;
  const overlapping = run(() => postToMd(page.entry.refKey ?? '')).toPromise(); // as a workflow that can't wait
  page.write('abc');
  await overlapping;
  await allSaved();
  expect(await texts()).toEqual(['abc']);
  expect(line.calls.filter(({ path }) => path === 'customs/safe-net')).toMatchObject([{ body: { mainAction: 'postConcurrent' } }]);
});

test('a save whose answer got lost creates no second record and no conflict', async () => {
  const its = await practice();
  const { line, page, texts, allSaved } = its;
  let lost = 1;
  line.fate = (call) => (isSave(call) && lost-- > 0 ? 'unanswered' : 'answered');
  page.newEntry();
  page.write('a');
  await vi.waitFor(() => expect(page.messages()).toHaveLength(1));
  page.write('ab');
  await allSaved();
  expect(await texts()).toEqual(['ab']);

  lost = 1;
  page.write('abc');
  await vi.waitFor(() => expect(page.messages()).toHaveLength(1));
  page.write('abcd');
  await allSaved();
  expect([await texts(), errorsOf(page)]).toEqual([['abcd'], []]);
});

test('changes reach a server that comes back, though nobody touches the page any more', async () => {
  const its = await practice();
  const { line, page, texts, allSaved } = its;
  await savedEntry(its, 'a');
  await line.server.kill();
  page.write('ab');
  await vi.waitFor(() => expect(errorsOf(page)).toEqual([[expect.stringMatching(/^session_/), 'spojenie so serverom prerušené...']]));
  await line.restart();
  await allSaved();
  expect([await texts(), errorsOf(page)]).toEqual([['ab'], []]);
});

test('a late answer never touches the record that is open by then', async () => {
  const its = await practice();
  const { line, page, texts, allSaved } = its;
  const first = await savedEntry(its, 'prvý');
  await savedEntry(its, 'druhý');
  const { redSwitchCurrentSession } = await import('../../reducers/patient.ts');
  let answer = () => {};
  line.fate = async (call): Promise<Fate> => {
    if (isSave(call)) await new Promise<void>((done) => (answer = done));
    return 'answered';
  };
  page.write('druhý, doplnený');
  await vi.waitFor(() => expect(line.calls.at(-1)?.method).toBe('PUT'));
  page.store.dispatch(redSwitchCurrentSession({ sessionId: first }));
  const { values } = page.entry;
  answer();
  line.fate = () => 'answered';
  await allSaved();
  expect(page.entry.values).toBe(values);
  expect(await texts()).toEqual(['druhý, doplnený', 'prvý']);
});

test("somebody else's change is not overwritten unasked", async () => {
  const its = await practice();
  const { line, page, patient, entries, texts, allSaved, sections } = its;
  await savedEntry(its, 'moje');
  const [{ id } = { id: '' }] = await entries();
  const { id: token } = await line.server.login('sestra');
  const path = `/api/patients/${patient.id}/hrs/${id}`;
  await line.server.call('PUT', path, { token, body: { data: sections('sestrine') } });

  page.write('moje, doplnené');
  await vi.waitFor(() => expect(errorsOf(page)).toEqual([[page.pending()[0], expect.stringMatching(/^Pokúšate sa o zmeny/)]]));
  expect([await texts(), page.written()]).toEqual([['sestrine'], 'moje, doplnené']);

  // The doctor decides for his version. His decision outlives a save that fails.
  page.entry._solveConflict = 'override';
  let lost = 1;
  line.fate = (call) => (isSave(call) && lost-- > 0 ? 'refused' : 'answered');
  page.write('moje, naozaj');
  await allSaved();
  expect([await texts(), page.entry._solveConflict]).toEqual([['moje, naozaj'], undefined]);
});

test('an entry changed elsewhere is taken over, unless it has unsaved changes here', async () => {
  const its = await practice();
  const { page, patient, entries, sections } = its;
  const { remotePatientHrAltered } = await import('../../reducers/patient.ts');
  await savedEntry(its, 'a');
  const [hr] = await entries();
  const alter = (text: string) =>
    page.store.dispatch(remotePatientHrAltered({ patientId: patient.id, hr: { ...hr, data: sections(text) } as HrDocument }));
  alter('zmenené');
  await vi.waitFor(() => expect(page.written()).toBe('zmenené'));
  page.write('moje');
  alter('znova');
  await pause(30);
  expect(page.written()).toBe('moje');
  expect(Object.keys(page.state().patient.sessions[patient.id]?.items ?? {})).toHaveLength(1);
});

test('an entry with an id of its own is created once', async () => {
  const { line, page, patient, texts, sections } = await practice();
  const { workSaveHr } = await import('../../sagas/apis/md-post.ts');
  const hr = { id: 'foreign1', patientId: patient.id, code: '1', state: 0, type: 'ezRecord', time: '2026-01-05T08:00:00.000Z' };
  const save = (text: string) => page.run(() => workSaveHr({ ...hr, data: sections(text) } as HrDocument, true)).toPromise();
  line.fate = ({ method }) => (method === 'PUT' ? 'refused' : 'answered');
  expect(await save('a')).toBe(false);
  line.fate = () => 'answered';
  expect(await save('ab')).toEqual({ id: 'foreign1' });
  expect([await texts(), line.calls.filter(({ path }) => path === 'hrs')]).toEqual([['ab'], [expect.anything()]]);
  expect(await page.run(() => workSaveHr({ ...hr, data: {} } as HrDocument)).toPromise()).toBe(true); // empty: a minor reason
});
