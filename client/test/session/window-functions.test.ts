import { hrStates } from 'shared/cs/entries';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { createPageStore } from '../../libs/page-store.ts';
import { setVmRef, unsetVmRef } from '../../libs/view-models.ts';
import { installWindowFunctions, qvDispatchUiMessage } from '../../libs/window-functions.ts';
import { redSwitchCurrentPatient, redSwitchCurrentSession, redUpsertPatient } from '../../reducers/patient.ts';
import { Busy } from '../../services/Busy.ts';

const outside = {} as Window;
beforeEach(() => {
  vi.stubGlobal('document', { activeElement: null });
  vi.stubGlobal('window', outside);
  vi.spyOn(console, 'warn').mockReturnValue();
  installWindowFunctions();
});

test('others are not heard while the user waits, the page itself is', () => {
  const { store } = createPageStore();
  const texts = () => Object.values(store.getState().messages.items).map(({ text }) => text);
  Busy.on();
  outside.qvDispatchUiMessage?.('prvá');
  qvDispatchUiMessage('druhá', 'x', 'p', 5);
  expect(texts()).toEqual(['druhá']);
  expect(store.getState().messages.items.x).toMatchObject({ processId: 'p', severity: 5 });
  Busy.off();
  outside.qvDispatchUiMessage?.('tretia');
  expect(texts()).toEqual(['druhá', 'tretia']);
});

test('the result of a device gets into its own entry only, and the device learns whether it did', async () => {
  const { store } = createPageStore();
  store.dispatch(redUpsertPatient({ id: 'a', data: { id: 'a', code: '1', lastName: 'Malá <b>' } }));
  store.dispatch(redSwitchCurrentPatient({ patientId: 'b' }));
  const add = () => outside.qvAddSectionToDekurz?.({ section: 'tk' }, { patientId: 'a' });
  const texts = () => Object.values(store.getState().messages.items).map(({ text }) => text);
  const taken: unknown[] = [];
  let whileLookedUp = () => {};
  const editor = {
    takeSections: async (sections: unknown, mayCome: () => boolean) => {
      whileLookedUp();
      return mayCome() && taken.push(sections) > 0;
    },
  };
  setVmRef('session', { viewModel: editor });
  onTestFinished(() => unsetVmRef('session'));

  expect([await add(), await add()]).toEqual([false, false]);
  expect(texts()).toEqual([expect.stringContaining('Malá &lt;b&gt;')]);
  store.dispatch(redSwitchCurrentPatient({ patientId: 'a' }));
  unsetVmRef('session');
  expect(await add()).toBe(false); // his history is shown, not the entry
  setVmRef('session', { viewModel: editor });
  Busy.on();
  expect(await add()).toBe(false);
  Busy.off();
  whileLookedUp = () => store.dispatch(redSwitchCurrentPatient({ patientId: 'b' }));
  expect([await add(), taken]).toEqual([false, []]);
  store.dispatch(redSwitchCurrentPatient({ patientId: 'a' }));
  whileLookedUp = () => {};
  expect(await add()).toBe(true);
  expect([taken, texts()]).toEqual([[{ section: 'tk' }], []]);
});

test('a result for an entry that has been deleted comes into another one of the patient', async () => {
  const { store } = createPageStore();
  const sessions = [{ id: 'b', time: '2026-03-05T08:00:00.000Z', type: 'a:del' }] as never;
  setVmRef('session', { viewModel: { takeSections: async (_, mayCome) => mayCome() } });
  onTestFinished(() => unsetVmRef('session'));
  const add = (hrId: string) => outside.qvAddSectionToDekurz?.({ section: 'tk' }, { patientId: 'a', hrId });
  const told = () => Object.keys(store.getState().messages.items);
  // Before his card is there, nobody knows that the entry is gone.
  expect([await add('b'), told()]).toEqual([false, ['device|a|b']]);
  store.dispatch(redUpsertPatient({ id: 'a', data: { id: 'a' }, sessions }));
  store.dispatch(redSwitchCurrentPatient({ patientId: 'a' }));
  expect([await add('b'), told()]).toEqual([true, []]);
  expect(await add('c')).toBe(false);
});

test('whose entry was closed before the result came learns how it gets there', async () => {
  const { store } = createPageStore();
  const sessions = [{ id: 'b', time: '2026-03-05T08:00:00.000Z', state: hrStates.closed }] as never;
  store.dispatch(redUpsertPatient({ id: 'a', data: { id: 'a' }, sessions }));
  const target = { patientId: 'a', hrId: 'b', name: 'Malá Eva' };
  expect(await outside.qvAddSectionToDekurz?.({ section: 'tk' }, target)).toBe(false);
  expect(Object.values(store.getState().messages.items)[0]?.text).toMatch(/uzavretého dekurzu pacienta <b>Malá Eva/);
});

test("this computer's journal gets a record with the entry that it belongs to, and nothing private", () => {
  const { store } = createPageStore();
  const send = vi.fn();
  vi.stubGlobal('host', { send });
  store.dispatch(redUpsertPatient({ id: 'a', data: { id: 'a' }, sessions: [{ id: 'b', time: '2026-03-05T08:00:00.000Z' }] as never }));
  store.dispatch(redSwitchCurrentPatient({ patientId: 'a' }));
  store.dispatch(redSwitchCurrentSession({ sessionId: 'b' }));
  outside.qvSafeNet?.('auto:time', { times: [1] }, true);
  outside.qvSafeNet?.('secret', {}, null, true);
  expect(send.mock.calls).toEqual([['data-safenet', { action: 'auto:time', data: { times: [1] }, id: 'b' }]]);
});
