import type { Page } from 'playwright-core';
import { afterEach, expect, test } from 'vitest';
import { type Display, startXvfb } from '../modules/test/xvfb.ts';
import { entryOf, type Program, serverAt, TestUser, until } from './program.ts';

let display: Display;
let user: TestUser;
let program: Program;
let page: Page;
afterEach(async () => {
  try {
    await user.leave(program);
  } finally {
    await display.close();
  }
});

// What the doctor does at the keyboard: real keys in the window that has the focus.
const press = (...keys: string[]) => display.run('xdotool', 'key', '--delay', '30', ...keys);
const type = (text: string) => display.run('xdotool', 'type', '--delay', '30', text);
/** Letters one after the other while Alt is held. */
const pressWithAlt = (...letters: string[]) =>
  display.run('xdotool', 'keydown', 'alt', ...letters.flatMap((letter) => ['key', letter]), 'keyup', 'alt');

const focusIn = (place: string) =>
  until(`the focus in ${place}`, () => page.evaluate((selector) => document.activeElement?.matches(selector), place));
const SEARCH = '[role="combobox"]';
const LIST = '.editor-dropdown';
const field = (name: string) => `.dekurz [data-name="${name}"]`;

async function logIn(): Promise<void> {
  program = await user.start();
  page = program.page;
  await serverAt(user.serverUrl);
  // A new window gets the keyboard a moment after it is shown.
  const focused = () => display.run('xdotool', 'getwindowfocus', 'getwindowname').catch(() => '');
  await until('the keyboard in the window', async () => (await focused()).trim() === (await page.title()));
  await focusIn('.tile button');
  await until('the first picture', () => page.evaluate(() => performance.getEntriesByType('paint').length > 0)); // no key counts before
  await press('Return');
  await focusIn('[type="password"]');
  await type('demo');
  await press('Return');
  await page.waitForURL(`${user.serverUrl}ui/**`);
  await page.waitForFunction(() => 'safeQuit' in window);
}

/** Finds a patient by the first letters of a name and the year of birth. */
async function choosePatient(typed: string, name: string): Promise<void> {
  await pressWithAlt('h');
  await focusIn(SEARCH);
  await type(typed);
  await until(`${name} as the only one found`, async () => {
    const found = await page.getByRole('option').allInnerTexts();
    return found.length === 1 && found[0]?.includes(name);
  });
  await press('Return');
}

/** The caret is in the patient's entry then. */
async function openPatient(typed: string, name: string): Promise<void> {
  await choosePatient(typed, name);
  const [lastName = ''] = name.split(' ');
  await page.locator('.card-header h2', { hasText: lastName }).waitFor();
  await focusIn('.session-view .dekurz *');
}

/** Brings a section by its code, and the item that it asks for. */
async function addFromCodeList(section: string, typed: string, found: string): Promise<void> {
  await press('F2');
  await focusIn(`${LIST} input`);
  await type(section);
  await press('Return');
  await focusIn(SEARCH);
  await type(typed);
  await until(`nothing but ${found}`, async () => {
    const options = await page.getByRole('option').allInnerTexts();
    return options.length > 0 && options.every((option) => option.includes(found));
  });
  await press('Return');
}

test('a morning in the practice: all that was written is there after a restart, once, in the right patient', async () => {
  display = await startXvfb();
  user = await TestUser.newcomer({ DISPLAY: display.name, VESK_HEADLESS: '' });
  await logIn();
  await page.getByText('Synchronizácia vzorov bola úspešná').waitFor();

  await openPatient('nov 1950', 'Nováková Zuzana');
  await type('o.Hrdlo zapalene');
  await addFromCodeList('vd', 'J02.0', 'Streptokokový zápal hltana');
  await focusIn(field('t'));
  await addFromCodeList('r', 'ibuprofen lipamed 400', 'Ibuprofén Lipamed 400 mg');
  await focusIn(field('schedule'));
  await type('1-0-1');
  await press('Tab');
  await focusIn(field('qty'));
  await press('ctrl+End');
  await focusIn(field('t'));
  await press('F4');
  await focusIn(`${LIST} input`);
  await type('kt1');
  await page.locator(`${LIST} .selected`, { hasText: 'Kontrola o týždeň' }).waitFor();
  await press('Return');
  await until('the text of the template', async () => (await entryOf(page)).includes('pri zhoršení ťažkostí skôr'));
  const written = await entryOf(page);

  await choosePatient('hor 1994', 'Horváth Lukáš');
  await type('Kasle tri dni'); // without waiting for the card
  await until('the sentence in the new entry', async () => (await entryOf(page)) === 'Kasle tri dni');
  await openPatient('nov 1950', 'Nováková Zuzana');
  expect(await entryOf(page)).toBe(written);

  await pressWithAlt('k', 'u');
  await focusIn('#title');
  for (let at = 'title'; at !== 'telephone'; ) {
    await press('Tab');
    at = await until(`the field after ${at}`, () =>
      page.evaluate((last) => document.activeElement?.id !== last && document.activeElement?.id, at),
    );
  }
  await press('ctrl+a');
  await type('0905 123 456');
  await until('the new number', async () => (await page.locator('#telephone').inputValue()) === '0905 123 456');
  await press('alt+F4');
  (await user.dialog()).answer('Áno');
  expect(await program.launch.exited).toBe(0);

  await logIn();
  await openPatient('nov 1950', 'Nováková Zuzana');
  expect(await entryOf(page)).toBe(written);
  expect(await user.stored('Nováková Zuzana')).toEqual({
    telephone: '+421905123456',
    entries: [
      [
        'o Hrdlo zapalene',
        expect.stringMatching(/^vd .*Streptokokový zápal hltana/),
        expect.stringMatching(/^r .*Ibuprofén Lipamed 400 mg.* 1-0-1-0/),
        'z kontrola o týždeň, pri zhoršení ťažkostí skôr',
      ],
    ],
  });
  await openPatient('hor 1994', 'Horváth Lukáš');
  expect(await entryOf(page)).toBe('Kasle tri dni');
  expect((await user.stored('Horváth Lukáš')).entries).toEqual([['t Kasle tri dni']]);
  await press('End', 'Return');
  await type('pnav#');
  await until('a template that speaks of him', async () => /že Horváth Lukáš, nar. [\d.]+, bol dňa [\d.]+ na/.test(await entryOf(page)));
}, 240_000);
