import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { sagaPrintMultiDialog } from '../../reducers/app.ts';
import { redSwitchCurrentPatient, redUpsertPatient } from '../../reducers/patient.ts';
import { openSettings } from '../../sagas/apis/prints/stored-settings.ts';
import watchApplicationSagas from '../../sagas/application-sagas.ts';
import { entry } from '../store.ts';
import { show } from '../views/page.tsx';

const button = (name: string) => page.getByRole('button', { name, exact: true });
const box = (name: string) => page.getByRole('checkbox', { name });
const sendSync = vi.fn<(channel: string, request: { qvprint: { src: string; autoPrint?: boolean } }) => string>(() => 'print');
const printed = () => sendSync.mock.calls.map(([, { qvprint }]) => qvprint.src);

beforeEach(async () => {
  await openSettings().truncate();
  sendSync.mockClear();
});
afterEach(() => void vi.unstubAllGlobals());

/** Opens the dialog over the entry of the patient "a". */
async function open(request: object) {
  const { store, run } = await show(null);
  vi.stubGlobal('host', { sendSync, send: vi.fn(), on: vi.fn(), bus: { on: vi.fn(), emit: vi.fn() } });
  run(watchApplicationSagas);
  const field = (value: string) => ({ value, props: {} });
  const data = {
    t: [{ id: 0, order: 0, props: { type: 't' }, value: { text: field('kašeľ') } }],
    uraz: [{ id: 2, order: 2, props: { type: 'uraz' }, value: { text: field('pád') } }],
    pot: [{ id: 1, order: 1, props: { type: 'pot' }, value: { text: field('bol tu') } }],
  };
  store.dispatch(redUpsertPatient({ id: 'a', data: { id: 'a', code: '1', lastName: 'Malá' }, sessions: [entry('e1', { data })] }));
  store.dispatch(redSwitchCurrentPatient({ patientId: 'a' }));
  store.dispatch(sagaPrintMultiDialog({ label: 'Tlač k dekurzu', ...request }));
  await expect.element(page.getByRole('heading', { name: 'Tlač k dekurzu' })).toBeVisible();
  return store;
}

test('all that are ticked print one after the other, until the user has had enough; what he left out stays out', async () => {
  const prints = ['potvrdenie', 'nič také', 'opis', 'hlasenie-urazu'];
  await open({ prints });
  await expect.element(button('Vytlačiť všetko')).toHaveFocus();
  await userEvent.click(box('Opis'));
  await userEvent.click(button('Zrušiť'));
  await open({ prints: ['potvrdenie'] }); // an entry without it
  await userEvent.click(button('Zrušiť'));

  const store = await open({ prints });
  expect(
    page
      .getByRole('checkbox')
      .elements()
      .map((each) => (each as HTMLInputElement).checked),
  ).toEqual([true, false, true]);
  // Whoever comes meanwhile: it is the entry of before that was asked for.
  store.dispatch(redSwitchCurrentPatient({ patientId: null }));
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByText('Tlačiť ďalší dokument?')).toBeVisible();
  expect(printed()).toEqual(['potvrdenie']);
  await userEvent.keyboard('{Escape}');
  await expect.element(page.getByRole('heading', { name: 'Tlač k dekurzu' })).not.toBeInTheDocument();
  expect(printed()).toEqual(['potvrdenie']);

  await open({ prints });
  await userEvent.keyboard('{Enter}');
  await expect.element(button('Potvrdiť')).toHaveFocus();
  await userEvent.keyboard('{Enter}');
  await vi.waitFor(() => expect(printed()).toEqual(['potvrdenie', 'potvrdenie', 'hlasenie-urazu']));
  expect(sendSync.mock.calls.map(([, { qvprint }]) => (qvprint as unknown as { data: { p: { id: string } } }).data.p.id)).toEqual([
    'a',
    'a',
    'a',
  ]);
});

test('one of them is looked at before it is printed, though all were to print at once', async () => {
  await open({ query: '@tlac p=z', exclude: ['opis'], autoprint: true });
  expect(box('Opis').elements()).toEqual([]);
  await userEvent.click(button('Náhľad: Potvrdenie'));
  await vi.waitFor(() => expect(printed()).toEqual(['potvrdenie']));
  await userEvent.click(button('Tlač: Potvrdenie'));
  await vi.waitFor(() => expect(sendSync.mock.calls.map(([, { qvprint }]) => qvprint.autoPrint)).toEqual([false, true]));
  await userEvent.click(button('Zrušiť'));
});
