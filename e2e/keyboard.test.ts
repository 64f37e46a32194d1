import { afterEach, expect, test } from 'vitest';
import { type Display, startXvfb } from '../modules/test/xvfb.ts';
import { type Program, TestUser } from './program.ts';

let display: Display | undefined;
let user: TestUser | undefined;
let program: Program | undefined;
afterEach(async () => {
  try {
    await user?.leave(program);
  } finally {
    await display?.close();
  }
});

/** Keys by their place, named by what a Slovak keyboard types with them alone. */
const KEYS = {
  ...{ '+': 10, ľ: 11, š: 12, č: 13, ť: 14, ž: 15, ý: 16, á: 17, í: 18, é: 19, '´': 21, q: 24, e: 26, r: 27, t: 28, z: 29, o: 32 },
  ...{ a: 38, d: 40, h: 43, y: 52, x: 53, c: 54, v: 55, b: 56, n: 57, Ctrl: 37, Shift: 50, Alt: 64, AltGr: 108, F2: 68 },
  ...{ Backspace: 22, Tab: 23, Enter: 36, Esc: 9, End: 115 },
};

/** Presses keys one after the other, "Shift+´ c" for "č". Keys joined by "+" are held together. */
async function press(strokes: string): Promise<void> {
  const commands = strokes.split(' ').flatMap((stroke) => {
    const codes = stroke.split(/(?<=\w)\+/).map((name) => {
      const code = KEYS[name as keyof typeof KEYS];
      if (!code) throw new Error(`no key is named "${name}"`);
      return String(code).padStart(2, '0'); // one digit alone would be the sign
    });
    // Nobody types faster.
    const pause = ['sleep', '0.05'];
    return [...codes.flatMap((code) => ['keydown', code]), ...codes.reverse().flatMap((code) => ['keyup', code]), ...pause];
  });
  await display?.run('xdotool', ...commands);
}

test('a Slovak keyboard writes every letter once where the caret is, and its hotkeys work in every field', async () => {
  display = await startXvfb();
  await display.run('setxkbmap', 'sk');
  user = await TestUser.create({ DISPLAY: display.name, VESK_HEADLESS: '' });
  program = await user.start();
  const { page } = program;
  await program.logIn();
  await page.waitForFunction(() => 'safeQuit' in window);
  const poll = <T>(look: () => Promise<T>) => expect.poll(look, { timeout: 60_000 });
  const bar = page.getByRole('combobox', { name: 'Vyhľadávanie' });
  const searched = () =>
    poll(() => bar.evaluate((line) => document.activeElement === line && line.textContent?.replace(/\s/g, ' ').trim()));
  /** The field under the caret, with its text. */
  const written = () =>
    poll(() =>
      page.evaluate(() => {
        const field = document.activeElement?.closest('.session-view [data-name]');
        return field && `${field.getAttribute('data-name')}: ${field.textContent}`;
      }),
    );

  // The search bar, with its list open
  await press('Alt+h');
  await searched().toBe('');
  // The browser composes accents apart from the page, and has to hear from it first where the caret is now.
  await press('AltGr+v');
  await searched().toBe('@');
  await press('´ a Shift+´ c ť Shift+ľ');
  await searched().toBe('@áčť2');
  await press('Ctrl+a h o r v ´ a t h');
  await searched().toBe('horváth');
  await page.getByRole('option', { name: 'Horváth Lukáš' }).waitFor();
  await press('Enter');
  await written().toBe('t: ');

  // A text: the row of digits, accents, signs by AltGr
  await press('ľ š č ť ž ý á í é Shift++ Shift+ľ Shift+é z y');
  await press('´ a Shift+´ c ´ Shift+e AltGr+v AltGr+e AltGr+x AltGr+b AltGr+n AltGr+q Backspace');
  await written().toBe('t: ľščťžýáíé120zyáčÉ@€#{}');
  // Over whole sections an accented letter begins the text.
  await press('Ctrl+a');
  await poll(() => page.evaluate(() => document.activeElement?.matches('.session-view .dekurz'))).toBe(true);
  await press('´ a b');
  await written().toBe('t: ábľščťžýáíé120zyáčÉ@€#{}');
  await press('Backspace Backspace');
  await written().toBe('t: ľščťžýáíé120zyáčÉ@€#{}');
  // The same key with Ctrl+Alt opens the kept texts.
  await press('Ctrl+Alt+v');
  await poll(() => page.evaluate(() => document.activeElement?.localName)).toBe('input');
  await press('AltGr+v č');
  await poll(() => page.evaluate(() => (document.activeElement as HTMLInputElement).value)).toBe('@č');
  await press('Esc');
  await written().toBe('t: ľščťžýáíé120zyáčÉ@€#{}');

  // A field that is filled by searching
  await press('Ctrl+End F2');
  await poll(() => page.evaluate(() => document.activeElement?.matches('.editor-dropdown input'))).toBe(true);
  await press('v d');
  await poll(() => page.evaluate(() => (document.activeElement as HTMLInputElement).value)).toBe('vd');
  await press('Enter');
  await searched().toBe('@diagnoza');
  await press('´ a AltGr+v é');
  await searched().toBe('@diagnoza á@é');
  await press('Tab');
  await written().toBe('id: ');
  await press('AltGr+v ´ a č Alt+h');
  await searched().toBe('');
  // A menu of the search bar takes its Escape, and the search goes on.
  await press('F2');
  await poll(() => page.evaluate(() => document.activeElement?.matches('.actions-dropdown'))).toBe(true);
  await press('Esc');
  await searched().toBe('');
  await press('Esc');
  await written().toBe('id: ');

  // One letter that goes and comes again, and a key that is held
  await press('Tab č');
  await written().toBe('t: č');
  await press('Backspace Shift+´ c Backspace ´ a');
  await written().toBe('t: á');
  await display.run('xdotool', 'keydown', String(KEYS.š));
  await written().toMatch(/^t: áš{3,}$/);
  await display.run('xdotool', 'keyup', String(KEYS.š));
  expect(await page.locator('.session-view .dekurz').innerText()).toMatch(/^ľščťžýáíé120zyáčÉ@€#{}\s+Dg\.[^a-zá@č]*áš+\s*$/);
}, 180_000);
