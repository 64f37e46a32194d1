import { afterEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { debugOpts } from '../../libs/debug.ts';
import { redSwitchCurrentPatient, redUpsertPatient } from '../../reducers/patient.ts';
import { showStoreState } from '../../resources/navigation/store-state.tsx';
import { openSettings } from '../../sagas/apis/prints/stored-settings.ts';
import { show } from './page.tsx';

const titled = (name: string | RegExp) => page.getByRole('button', { name });
const closed = () => expect.element(page.getByRole('tablist')).not.toBeInTheDocument();
afterEach(() => Object.assign(debugOpts, { chips: false, search: false, safeNet: false }));

test('the support sees what the page holds, with links to the documents of the patient, and no password', async () => {
  const dbInfo = { stackDb: 's', templateDbSuffix: '', ambData: 'amb-data', ambInfo: 'amb-info' };
  const { store } = await show(null, { dbInfo, prefs: { mail: { attachmentPassword: 'Heslo' } } });
  void showStoreState();
  await expect.element(page.getByText('currentPatientId =')).toBeVisible();
  expect(document.body.textContent).not.toMatch(/currentPatientCode|5984/);
  // The keys begin on the last button.
  await expect.element(titled('cancel')).toHaveFocus();
  await userEvent.keyboard('{Enter}');
  await closed();

  store.dispatch(redUpsertPatient({ id: 'a b', data: { id: 'a b', code: '7501011111', lastName: '<i>Malá</i>' } }));
  store.dispatch(redSwitchCurrentPatient({ patientId: 'a b' }));
  void showStoreState();
  await expect.element(page.getByText('http://127.0.0.1:5984/_utils/#database/amb-data/a%20b"')).toBeVisible();
  const dump = page.getByRole('textbox', { name: 'storeDump' }).element() as HTMLTextAreaElement;
  expect(dump.value).toContain('<i>Malá</i>');
  expect(dump.value).not.toContain('Heslo');
  await page.getByRole('tab', { name: 'acl' }).click();
  await expect.element(page.getByText(/sample: .*can create\?\s+true/s)).toBeVisible();
  await expect.element(page.getByText('currentPatientId =')).not.toBeVisible();
  await userEvent.keyboard('{Escape}');
  await closed();
});

test('the settings of prints are emptied only after a yes, and both switches of the display turn together', async () => {
  await show(null);
  await openSettings().bulkDocs([{ _id: 'print|recept' }]);
  const count = async () => (await openSettings().find('print')).length;
  for (const [answer, left] of [
    ['Zrušiť', 1],
    ['Potvrdiť', 0],
  ] as const) {
    void showStoreState();
    await titled('premazať indexedDb:settings').click();
    await titled(answer).click();
    await closed();
    await vi.waitFor(async () => expect(await count()).toBe(left));
  }
  for (const [label, isOn] of [
    ['switch DEBUG UI ON', true],
    ['switch DEBUG UI OFF', false],
  ] as const) {
    void showStoreState();
    await titled(label).click();
    await closed();
    expect(debugOpts).toMatchObject({ chips: isOn, search: isOn, safeNet: false });
  }
});
