import { afterEach, expect, test } from 'vitest';
import { entryOf, openPatient, type Program, TestUser, until } from './program.ts';

let user: TestUser;
let program: Program | undefined;
afterEach(() => user.leave(program));

test('a prescription is typed without looking up, however late the server answers; only the pack is left to be chosen', async () => {
  user = await TestUser.create();
  program = await user.start();
  const { page } = program;
  await program.logIn();
  await page.waitForFunction(() => 'safeQuit' in window);

  let answer = () => {};
  const isTyped = new Promise<void>((done) => {
    answer = done;
  });
  await page.route('**/api/search/**', async (route) => {
    await isTyped;
    await route.continue();
  });
  const typed = ['Alt+h', 'hor 1994', 'Enter', 'o.Hrdlo zapalene', 'F2', 'vd', 'Enter', 'J02.0', 'Enter'];
  const prescribed = ['r.ibuprofen lipamed 400', 'Enter', '1-0-1', 'Tab', '2', 'F1', 'vv.60', 'Enter'];
  for (const keys of [...typed, ...prescribed]) {
    if (/^(Alt\+h|Enter|Tab|F\d)$/.test(keys)) await page.keyboard.press(keys);
    else await page.keyboard.type(keys);
  }
  answer();
  // Two packs have this name: nobody else chooses between them.
  await page.getByRole('option', { name: '30x400 mg' }).getByTitle('zvoliť').click({ timeout: 60_000 });
  await until('the examination behind the prescription', async () => /Výkon\S*\s+60/.test(await entryOf(page)));

  await openPatient(page, 'nov');
  expect((await user.stored('Horváth Lukáš')).entries).toEqual([
    [
      'o Hrdlo zapalene',
      expect.stringMatching(/^vd .*Streptokokový zápal hltana/),
      expect.stringMatching(/^r .*Lipamed 400 mg tbl flm 30x400 mg.* 1-0-1-0.* 2( |$)/),
      expect.stringMatching(/^vv .*60/),
    ],
  ]);
}, 180_000);
