import { afterEach, expect, test } from 'vitest';
import { entryOf, openPatient, type Program, TestUser, until } from './program.ts';

let user: TestUser;
let program: Program | undefined;
afterEach(() => user.leave(program));

test('what the server tells reaches the doctor at his work, who writes on where he was', { timeout: 180_000 }, async () => {
  user = await TestUser.create();
  program = await user.start();
  const { browser, page } = program;
  await program.logIn();
  await page.waitForFunction(() => 'safeQuit' in window);
  const call = await user.otherWorkstation();
  const { user: account } = await call('hello');
  const treated = await call('patients', { code: '1', lastName: 'Liečený' });
  await call('patients', { code: '2', lastName: 'Zdravý' });
  const section = (type: string, field: string, value: string) => ({
    [type]: [{ id: 1, order: 0, props: { type }, value: { [field]: { value, props: {} } } }],
  });
  const entry = { patientId: treated.id, type: 'examination', state: 1, time: new Date().toISOString(), ownerId: account.ci };
  await call('hrs', { ...entry, data: section('r', 'id', 'PARALEN 500') });
  const mistake = await call('hrs', { ...entry, summary: 'omyl', data: section('t', 't', 'iný pacient') });

  await openPatient(page, 'liečený');
  const medicationCard = (look: 'on' | 'off') => page.locator(`.messages-buttons img[src$="lieky-${look}.svg"]`);
  await medicationCard('on').dblclick();
  const pages = () => browser.contexts().flatMap((context) => context.pages());
  const card = await until('the medication card', () => pages().find((one) => one.url().endsWith('/print.html')));
  await card.getByRole('cell', { name: 'PARALEN 500' }).waitFor();
  expect(await card.title()).toContain('Liečený');
  await card.close();

  await page.locator('.session-view .dekurz [data-name]').first().click();
  await page.keyboard.type('prvý');
  await page.getByRole('button', { name: 'F1 Nový riadok' }).click();
  await page.keyboard.type('druhy');
  const statusText = { value: '', props: { propValue: 0 } };
  const preferences = { a_prefs: [{ id: 1, order: 0, props: { type: 'a_prefs' }, value: { statusText } }] };
  await call(`accounts/${account.id}/settings`, preferences);
  await page.locator('.status-bar .line').waitFor({ state: 'detached' });
  const shown = page.locator('.history .entry', { hasText: 'omyl' });
  await shown.waitFor();
  await call('hrs/alter', { bulkPayload: [{ action: 'hrDeleted', hrId: mistake.id, payload: { deleted: true } }] });
  await shown.waitFor({ state: 'detached' });
  await page.keyboard.type(' riadok');
  await page.keyboard.press('Alt+h');
  await page.keyboard.type('zdrav');
  await page.getByRole('option', { name: 'Zdravý' }).waitFor();
  await page.keyboard.press('Escape');
  await until('the caret in the entry', () => page.evaluate(() => document.activeElement?.closest('.session-view .dekurz') !== null));
  await page.keyboard.type(' textu');
  expect((await entryOf(page)).split(/\n+/)).toEqual(['prvý', 'druhy riadok textu']);

  await openPatient(page, 'zdravý');
  await medicationCard('off').waitFor();
});
