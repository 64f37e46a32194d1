import 'zavuvavez/markup-worker';
import { takeEvery } from 'typed-redux-saga';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { createPageStore } from '../../libs/page-store.ts';
import { setVmRef, unsetVmRef } from '../../libs/view-models.ts';
import { appNavigationSuccess, hotkeysEnable, serNavigateTo, serUiStarted } from '../../reducers/app.ts';
import { redCuUpdate, sagaUploadLogs } from '../../reducers/current-user.ts';
import { selMessagesList } from '../../reducers/messages.ts';
import {
  redChangeCurrentPatientMode,
  redPrepareNewHr,
  redSwitchCurrentPatient,
  redUpsertPatient,
  selCurrentPatientSession,
  selCurrentPatientSessionId,
} from '../../reducers/patient.ts';
import { sessionDataModel } from '../../resources/models/live.ts';
import { serialMap } from '../../sagas/application-sagas.ts';
import { composeSerial } from '../../sagas/saga-helpers.ts';
import { openDialogs } from '../../services/dialogs.ts';
import { type RouteRecord, shownPage, startRouter, subscribeRouter } from '../../services/router.ts';
import { type PendingRequest, SectionsEditor } from '../../services/sections-editor.ts';
import { user } from '../store.ts';

const view = { default: () => null };
const route = (name: string, pattern = name, page: RouteRecord['page'] = async () => view): RouteRecord => ({
  name,
  route: pattern,
  title: name,
  page,
});
const routes = [
  route('home'),
  route('stack'),
  route('patient', 'patient/:mode?'),
  { ...route('form', 'form/:id?'), isQuestion: true },
  route('broken', 'broken', () => Promise.reject(new Error('broken'))),
];

/** The page "stack" is shown, with a router that draws nothing. */
async function start() {
  const { store, run } = createPageStore();
  store.dispatch(redCuUpdate({ currentUser: user() }));
  const stop = subscribeRouter(() => shownPage()?.done());
  const onSuccess = ({ name }: RouteRecord) => void store.dispatch(appNavigationSuccess({ name }));
  await startRouter({ routes, notFound: route('not-found'), beforeEach: () => {}, onSuccess });
  const types: string[] = [];
  const task = run(function* root() {
    yield* takeEvery('*', ({ type }) => void types.push(type));
    yield* composeSerial([serialMap])();
  });
  onTestFinished(() => {
    stop();
    task.cancel();
  });
  return {
    store,
    count: ({ type }: { readonly type: string }) => types.filter((each) => each === type).length,
    /** What a navigation answers: nothing when the page is there. */
    go: (name: string, more: object = {}) =>
      new Promise<unknown>((cbDone) => store.dispatch(serNavigateTo({ route: name, cbDone, ...more }))),
    at: () => shownPage()?.route.name,
  };
}

beforeEach(() => {
  const storage = new Map<string, string>();
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => storage.get(key) ?? null,
    setItem: (key: string, value: string) => void storage.set(key, value),
  });
  vi.stubGlobal('window', { addEventListener: () => {} });
  vi.stubGlobal('document', { activeElement: null });
  vi.stubGlobal('getSelection', () => null);
  vi.stubGlobal('location', { hash: '#/stack' });
  const pushState = (_state: unknown, _title: string, address: string) => void Object.assign(location, { hash: address });
  vi.stubGlobal('history', { state: null, pushState });
  vi.spyOn(console, 'error').mockReturnValue();
  vi.spyOn(console, 'log').mockReturnValue();
  vi.spyOn(globalThis, 'fetch').mockRejectedValue(new TypeError('no server'));
});

test('whoever waits for a navigation hears of it, also of one that failed; the keys are on again', async () => {
  const { go, at, store } = await start();
  expect([await go('home'), at()]).toEqual([undefined, 'home']);
  expect(await go('patient', { params: { mode: 'nový pacient' } })).toBeUndefined();
  expect(location.hash).toBe('#/patient/nov%C3%BD%20pacient');
  expect(await go('broken')).toMatchObject({ message: 'broken' });
  expect(await go('missing')).toBeInstanceOf(Error);
  expect([at(), store.getState().app.hotkeysEnabled]).toEqual(['patient', true]);
  store.dispatch(serNavigateTo({ route: 'missing' })); // without a callback the failure is shown
  await vi.waitFor(() => expect(store.getState().messages.list).toEqual(['SER-NAVIGATE-TO_']));
});

test('a form that somebody has filled in is lost only if he says so; an invoice is kept anyway', async () => {
  const { go, at, store } = await start();
  const focus = vi.fn();
  const form: PendingRequest = { options: {}, settle: () => {}, isFilled: () => true, focus };
  const pending = vi.spyOn(SectionsEditor, 'pending').mockReturnValue(form);
  onTestFinished(() => pending.mockRestore());
  const question = () => vi.waitUntil(() => openDialogs().at(-1)?.dialog);
  const staying = go('home');
  (await question()).cancel();
  expect([await staying, at(), focus.mock.calls.length]).toEqual([expect.any(Error), 'stack', 1]); // he writes on
  const leaving = go('home');
  (await question()).ok();
  expect([await leaving, at()]).toEqual([undefined, 'home']);
  for (const [name, request] of [
    ['stack', { ...form, options: { invoice: { time: '', summary: '', owner: '' } } }],
    ['home', { ...form, isFilled: () => false }],
    ['patient', form], // who opens a patient is with him already, and is told of the form
  ] as const) {
    pending.mockReturnValue(request);
    expect([await go(name), at()]).toEqual([undefined, name]);
    expect(selMessagesList(store.getState())).toEqual(name === 'patient' ? ['form_left'] : []);
  }
});

test('who stays with what he has filled in is not led to the patient whom he had asked for by then', async () => {
  const { go, at } = await start();
  const form: PendingRequest = { options: {}, settle: () => {}, isFilled: () => true };
  const pending = vi.spyOn(SectionsEditor, 'pending').mockReturnValue(form);
  onTestFinished(() => pending.mockRestore());
  const asked = [go('home'), go('patient')];
  (await vi.waitUntil(() => openDialogs().at(-1)?.dialog)).cancel();
  expect([await Promise.all(asked), at()]).toEqual([[expect.any(Error), expect.any(Error)], 'stack']);
});

test('changed settings are lost only if the user says so, also when a patient opens', async () => {
  const { go, at } = await start();
  const focusEditor = vi.fn();
  setVmRef('settings', { viewModel: { isFilled: () => true, focusEditor } });
  onTestFinished(() => unsetVmRef('settings'));
  const staying = go('patient');
  (await vi.waitUntil(() => openDialogs().at(-1)?.dialog)).cancel();
  expect([await staying, at(), focusEditor.mock.calls.length]).toEqual([expect.any(Error), 'stack', 1]);
  const leaving = go('home');
  (await vi.waitUntil(() => openDialogs().at(-1)?.dialog)).ok();
  expect([await leaving, at()]).toEqual([undefined, 'home']);
});

test('nobody comes back to a form that is over, neither behind the next one nor from another page', async () => {
  const { go } = await start();
  const entries = ['#/stack'];
  const enter = (address: string) => {
    entries.push(address);
    location.hash = address;
  };
  vi.stubGlobal('history', {
    pushState: (_state: unknown, _title: string, address: string) => enter(address),
    replaceState: (_state: unknown, _title: string, address: string) => {
      entries.pop();
      enter(address);
    },
  });
  for (const id of ['odporúčanie', 'tlač']) await go('form', { params: { id } });
  expect(entries).toEqual(['#/stack', '#/form/tla%C4%8D']);
  await go('home');
  expect(entries).toEqual(['#/stack', '#/home']);
});

/** The patient page with a new entry in which something was written. */
async function startWriting() {
  const page = await start();
  const { store } = page;
  store.dispatch(redUpsertPatient({ id: 'a', data: { id: 'a', code: '1' }, sessions: [] }));
  store.dispatch(redSwitchCurrentPatient({ patientId: 'a' }));
  store.dispatch(redChangeCurrentPatientMode('session'));
  await page.go('patient', { params: { mode: 'session' } });
  store.dispatch(redPrepareNewHr({ switch: true }));
  const state = store.getState();
  sessionDataModel.pullFromStore(selCurrentPatientSession(state), 'a', selCurrentPatientSessionId(state) ?? '');
  sessionDataModel.edit('content', '<section data-type="t" data-x-id="1"><div data-name="">text</div></section>');
  return page;
}

test('a page with a new entry that the server does not take is not left', async () => {
  const { go, at } = await startWriting();
  expect([await go('home'), at()]).toEqual([expect.any(Error), 'patient']);
  expect(await go('patient', { params: { mode: 'session' } })).toBeUndefined();
  expect([await go('home', { forced: true }), at()]).toEqual([undefined, 'home']);
});

test('the entry’s editor can hold the page, also against a forced navigation', async () => {
  const { go, at, count } = await startWriting();
  const pushEditorToModel = vi.fn(() => false);
  setVmRef('session', { viewModel: { pushEditorToModel } });
  onTestFinished(() => unsetVmRef('session'));
  const before = count(hotkeysEnable);
  expect([await go('home', { forced: true }), at()]).toEqual([expect.any(Error), 'patient']);
  expect(pushEditorToModel).toHaveBeenCalledWith(false, { ref: 'workSerNavigateTo' });
  expect([before > 0, count(hotkeysEnable)]).toEqual([true, before]);
});

test('the start page opens once: whoever is at work stays where he is', async () => {
  localStorage.setItem('startPage', 'help');
  localStorage.setItem('helloTour', 'seen');
  const { store, at, go, count } = await start();
  store.dispatch(serUiStarted(undefined));
  await vi.waitFor(() => expect(count(sagaUploadLogs)).toBe(1));
  expect([at(), localStorage.getItem('startPage')]).toEqual(['home', 'home']);
  await go('stack');
  store.dispatch(serUiStarted(undefined));
  await vi.waitFor(() => expect(count(sagaUploadLogs)).toBe(2));
  expect(at()).toBe('stack');
});
