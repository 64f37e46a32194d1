import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { eventAggregator } from '../../libs/page-events.ts';
import { createPageStore } from '../../libs/page-store.ts';
import { installWindowFunctions, qvDispatchUiMessage } from '../../libs/window-functions.ts';
import { redSwitchCurrentPatient, redUpsertPatient } from '../../reducers/patient.ts';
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

test('the result of a device gets into its own entry only, and the device learns whether it did', () => {
  const { store } = createPageStore();
  store.dispatch(redUpsertPatient({ id: 'a', data: { id: 'a', code: '1', lastName: 'Malá <b>' } }));
  store.dispatch(redSwitchCurrentPatient({ patientId: 'b' }));
  const add = () => outside.qvAddSectionToDekurz?.({ section: 'tk' }, { patientId: 'a' });
  const texts = () => Object.values(store.getState().messages.items).map(({ text }) => text);
  const sections: unknown[] = [];

  expect([add(), add()]).toEqual([false, false]);
  expect(texts()).toEqual([expect.stringContaining('Malá &lt;b&gt;')]);
  store.dispatch(redSwitchCurrentPatient({ patientId: 'a' }));
  expect(add()).toBe(false); // there is no editor yet
  onTestFinished(
    eventAggregator.subscribe('editor_field_action', ({ data, taken }) => {
      sections.push(data.section);
      taken?.();
    }),
  );
  Busy.on();
  expect(add()).toBe(false);
  Busy.off();
  expect(add()).toBe(true);
  expect([sections, texts()]).toEqual([[[{ section: 'tk' }]], []]);
});
