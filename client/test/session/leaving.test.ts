import { beforeEach, expect, test, vi } from 'vitest';
import { servePractice } from '../../../server/test/served-practice.ts';
import { serForceCommitAll, serOpenDocById } from '../../reducers/app.ts';
import { serQuit } from '../../reducers/current-user.ts';
import { redPushModelsToStore } from '../../reducers/patient.ts';
import { type Fate, startUnreliable } from '../saving/unreliable.ts';

beforeEach(() => {
  vi.resetModules();
  for (const channel of ['error', 'log', 'warn'] as const) vi.spyOn(console, channel).mockReturnValue();
});

async function practice() {
  const server = await servePractice();
  const { openPage, openWorkstation } = await import('../patients/page.ts');
  const { textOf } = await import('../saving/texts.ts');
  return { page: await openPage(server), other: await openWorkstation(server, 'sestra'), textOf };
}

test('an id opens its patient or entry, and saves what was typed before; an unknown one is told', async () => {
  const { page, other, textOf } = await practice();
  const [first, second] = [await page.newPatient('1'), await page.newPatient('2')];
  const old = await other.call('POST', `patients/${second.id}/hrs`, {
    data: { t: [] },
    ownerId: page.state().currentUser.ci,
    type: 'examination',
  });
  const openDoc = (docId: string) => page.store.dispatch(serOpenDocById({ docId, targetMode: 'session' }));

  openDoc(first.id);
  await vi.waitFor(() => expect([page.patientId(), page.at()]).toEqual([first.id, 'patient/session']));
  page.type('bolesti hlavy');
  openDoc(old.id);
  await vi.waitFor(() => expect([page.patientId(), page.entry()?.id, page.at()]).toEqual([second.id, old.id, 'patient/session']));
  expect((await other.entries(first.id)).map(textOf)).toEqual(['bolesti hlavy']);
  openDoc('missing');
  await vi.waitFor(() => expect(page.messages()).toContainEqual(expect.objectContaining({ text: 'neznámy objekt' })));
  expect([page.patientId(), page.state().app.busy.active]).toEqual([second.id, 0]);

  // Who chooses the next patient before it has opened stays with him.
  openDoc(first.id);
  expect([await page.open(second.id, { changeMode: 'session' }), page.patientId()]).toEqual([null, second.id]);
});

test('a sentence typed just before the window closes is in the record; an empty entry asks nothing', async () => {
  const { page, other, textOf } = await practice();
  const quit = async () => {
    const before = page.told('ui-quit').length;
    page.store.dispatch(serQuit());
    await vi.waitFor(() => expect(page.told('ui-quit')).toHaveLength(before + 1));
    return page.told('ui-quit').at(-1);
  };
  const { id } = await page.newPatient('1');
  await page.open(id, { changeMode: 'session', forcePrepareNewSession: true });
  localStorage.setItem('keep_login', 'true');
  page.type('');
  const { unsavedTemplates } = await import('../../libs/unsaved-templates.ts');
  const save = vi.fn(async () => unsavedTemplates.delete(template));
  const template = { save };
  unsavedTemplates.add(template);
  expect([await quit(), await other.entries(id)]).toEqual([{ allGood: true }, []]);
  expect(save).toHaveBeenCalledOnce(); // a template that was being written

  localStorage.setItem('keep_login', 'false');
  page.type('bolesti hlavy');
  const { stackRepo } = await import('../../sagas/apis/stack.ts');
  let keepNote = () => {};
  const settled = vi.spyOn(stackRepo, 'settled').mockReturnValue(new Promise<void>((done) => (keepNote = done)));
  const hasQuit = quit();
  await vi.waitFor(() => expect(settled).toHaveBeenCalled()); // a note of the waiting room is being kept
  expect(page.told('ui-quit')).toHaveLength(1);
  keepNote();
  expect(await hasQuit).toEqual({ allGood: true });
  expect((await other.entries(id)).map(textOf)).toEqual(['bolesti hlavy']);
  expect(page.patientId()).toBeNull();
  expect(location.assign).toHaveBeenCalled();
});

test('what was taken out of an entry is gone from the record when the program ends, or the user goes on with it', async () => {
  const { page, other, textOf } = await practice();
  const { pushEditorsToModel } = await import('../../libs/view-models.ts');
  const { sessionDataModel } = await import('../../resources/models/live.ts');
  const { id } = await page.newPatient('1');
  localStorage.setItem('keep_login', 'true');
  await page.open(id, { changeMode: 'session' });
  page.type('omyl');
  page.store.dispatch(serForceCommitAll());
  await vi.waitFor(() => expect(sessionDataModel.values.id).toEqual(expect.any(String)));
  page.type('');
  pushEditorsToModel(true, { ref: 'typed' });
  page.store.dispatch(redPushModelsToStore()); // for the history beside it: the entry moves to the server's id
  for (const [answer, allGood, left] of [
    ['cancel', false, ['omyl']],
    ['delete', true, []],
  ] as const) {
    const before = page.told('ui-quit').length;
    page.store.dispatch(serQuit());
    expect(await page.answer(answer)).toBe('Prázdny dekurz');
    await vi.waitFor(() => expect(page.told('ui-quit')).toHaveLength(before + 1));
    expect([page.told('ui-quit').at(-1), (await other.entries(id)).map(textOf)]).toEqual([{ allGood }, left]);
    await new Promise((done) => setTimeout(done, 600)); // nobody quits again faster
  }
});

test('a server that hangs holds nobody who wants to leave; who stays loses nothing, and nothing is stored twice', async () => {
  const line = await startUnreliable(await servePractice());
  const { openPage } = await import('./page.ts');
  const page = await openPage({ ...line.server, url: line.url });
  localStorage.setItem('keep_login', 'true');
  let wakeUp = (_fate: Fate) => {};
  const wakesUp = new Promise<Fate>((done) => (wakeUp = done));
  line.fate = ({ method }) => (method === 'POST' ? 'answered' : wakesUp);
  const id = await page.changePatient('1', '+421905111111');
  const saves = () => line.calls.filter(({ method }) => method === 'PUT');
  await vi.waitFor(() => expect(saves()).not.toEqual([]));
  line.fate = () => wakesUp;

  page.store.dispatch(serQuit());
  expect(page.state().app.busy.isLeaving).toBe(true);
  const question = await page.dialog();
  expect(question.model.body).toContain('Nepodarilo sa uložiť všetky zmeny');
  question.cancel();
  await vi.waitFor(() => expect(page.told('ui-quit')).toEqual([{ allGood: false }]));
  expect(page.state().app.busy.isLeaving).toBe(false);

  wakeUp('answered');
  await vi.waitFor(() => expect(Object.keys(page.state().reduxStoreChanges)).toEqual([]));
  const { id: token } = await line.server.login();
  expect((await line.server.call('GET', `/api/patients/${id}`, { token })).body.telephone).toBe('+421905111111');
  expect(Object.values(page.state().messages.items).map(({ text }) => text)).not.toContainEqual(expect.stringContaining('niekto iný'));
});
