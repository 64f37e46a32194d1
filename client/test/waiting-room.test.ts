import type { HrDocument, PatientRecord } from 'shared/records';
import { afterEach, expect, test, vi } from 'vitest';
import { createPageStore } from '../libs/page-store.ts';
import { redCuUpdate } from '../reducers/current-user.ts';
import { remoteSagaStackSync, sagaPublishCurrentPatientSummaryToStack } from '../reducers/stack.ts';
import * as patients from '../sagas/apis/md-patient.ts';
import * as stack from '../sagas/apis/stack.ts';
import stackSagas from '../sagas/stack-sagas.ts';
import { CI, user } from './store.ts';

afterEach(() => void vi.useRealTimers());

function page() {
  const { store, run } = createPageStore();
  store.dispatch(redCuUpdate({ currentUser: user() }));
  run(stackSagas);
  return store;
}

const patient = { id: 'p', code: '7551011234', lastName: 'Malá' } as PatientRecord;
const visit = (time: string) => ({ id: time, time, ownerId: CI }) as HrDocument;

test('a patient who is left tells the waiting room how his visit ended', async () => {
  vi.useFakeTimers({ now: new Date('2026-03-10T10:00'), toFake: ['Date'] });
  const update = vi.spyOn(stack.stackRepo, 'updateByPatientId').mockResolvedValue(true);
  const inspect = vi
    .spyOn(patients, 'inspectPatients')
    .mockResolvedValue({ [patient.code ?? '']: { [CI]: { komuPatri: 'MUDr. <i>', kapitovany: true } } });
  const store = page();
  const summary = {
    'lastVisit-r': [
      { kod: '1', name: 'Žltý <b>', count: 1, sent: false },
      { kod: '2', name: 'Biely', count: 1, sent: true },
    ],
    'vv-totals': { value: { lastVisit: { '01234': { body: 200, count: 2 }, '05678 ': { body: 55, count: 1 } } } },
    'lastVisit-hrcount': { all: 3, closed: 2 },
  };
  const validationErrors = [{ error: 'chýba diagnóza' }, { error: 'chýba diagnóza' }];
  store.dispatch(sagaPublishCurrentPatientSummaryToStack({ patient, sessions: [visit('2026-03-09T09:00')], summary, validationErrors }));
  await vi.waitFor(() => expect(update).toHaveBeenCalledOnce());
  const [, { attributes = {} } = {}] = update.mock.calls[0] ?? [];
  expect(Object.entries(attributes).map(([key, { text, cssClass }]) => [key, text, cssClass])).toEqual([
    ['kp', 'MUDr. <i>', 'success'],
    ['lastHr', 'po, 09.03', undefined],
    ['lastVisit-r', 'R 1/2', 'warning'],
    ['lastVisit-vv', 'VV 255b !!', 'error'],
    ['lastVisit-hrcount', '2/3', undefined],
  ]);
  expect(attributes['lastVisit-r']?.detail).toMatch(/Biely \[2\].*error.*Žltý &lt;b&gt; \[1\]/);
  expect(attributes['lastVisit-vv']?.detail?.replace(/<[^>]*>/g, ' ').trim()).toMatch(/^01234x2, 05678\s+chýba diagnóza$/);

  // Today's visit needs no date; nothing is written when the server doesn't answer or there is no summary.
  store.dispatch(sagaPublishCurrentPatientSummaryToStack({ patient, sessions: [visit('2026-03-10T09:00')], summary: {} }));
  await vi.waitFor(() => expect(update).toHaveBeenCalledTimes(2));
  expect(Object.keys(update.mock.calls[1]?.[1].attributes ?? {})).toEqual(['kp']);
  inspect.mockResolvedValueOnce({}); // the server has him under another code by now
  store.dispatch(sagaPublishCurrentPatientSummaryToStack({ patient, sessions: [visit('2026-03-09T09:00')], summary: {} }));
  await vi.waitFor(() => expect(update).toHaveBeenCalledTimes(3));
  expect(Object.keys(update.mock.calls[2]?.[1].attributes ?? {})).toEqual(['lastHr']);
  vi.spyOn(console, 'error').mockReturnValue();
  inspect.mockRejectedValue(new Error('preč'));
  store.dispatch(sagaPublishCurrentPatientSummaryToStack({ patient, sessions: [], summary: {} }));
  store.dispatch(sagaPublishCurrentPatientSummaryToStack({ patient, sessions: [] }));
  await vi.waitFor(() => expect(Object.keys(store.getState().messages.items)).toHaveLength(1));
  expect(update).toHaveBeenCalledTimes(3);
});

test('an order of the server to fetch other waiting rooms anew changes nothing', async () => {
  const log = vi.spyOn(console, 'log').mockReturnValue();
  const store = page();
  store.dispatch(remoteSagaStackSync({ noDialog: true, resyncStacks: ['zubar'] }));
  store.dispatch(remoteSagaStackSync({ noDialog: true, resyncStacks: [] }));
  expect(log.mock.calls.filter(([text]) => /stack/i.test(String(text)))).toEqual([]);
  store.dispatch(remoteSagaStackSync({ noDialog: true, resyncStacks: ['a12345', 'zubar'] }));
  expect(log.mock.calls.find(([text]) => text === 'resync stacks: ')).toEqual(['resync stacks: ', ['a12345']]);
});

test('on a computer in privacy mode no name is drawn before the list is restored', async () => {
  const stored: Record<string, string> = { stackSecureMode: '1', stackFilter: '2' };
  vi.stubGlobal('localStorage', { getItem: (key: string) => stored[key] ?? null });
  vi.resetModules();
  const { default: config } = await import('../configs/storeConfig.ts');
  expect(config.initState.stack).toMatchObject({ secureMode: true, filter: 2 });
});
