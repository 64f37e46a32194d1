import { readFileSync } from 'node:fs';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { createDesktop } from '../../shell/desktop/desktop.ts';
import { withMessageWindows } from '../../shell/desktop/message-window.ts';
import type { Desktop, ShellWindow } from '../../shell/types.ts';
import { startShell, type TestShell, until, untilFocused } from '../shell/fixture.ts';
import { type Display, SMALL, startXvfb } from '../xvfb.ts';
import { fakePrograms } from './programs.ts';

const QUESTION = { title: 'Ukončiť', text: 'Skutočne chcete <b>ukončiť</b> VeskUI?', buttons: ['Áno', 'Nie', 'Neviem'], cancel: 1 };

let display: Display;
let running: TestShell;
let desktop: Desktop;
let main: ShellWindow;
/** The system's own dialogs: the first one fails. */
const system = fakePrograms({ code: 5, errors: 'bez displeja' });

beforeAll(async () => {
  display = await startXvfb(SMALL);
  const page = readFileSync(new URL('../../../res/message.html', import.meta.url), 'utf8');
  running = await startShell({ 'res/message.html': page, 'main.html': '<title>Karta</title>' }, { display: display.name });
  main = await running.shell.open({ name: 'main', hostAccess: true }, running.shell.pageUrl('main.html'));
  desktop = withMessageWindows(
    createDesktop({ name: 'Vesk', command: [], platform: 'linux', environment: {}, run: system.run }),
    running.shell,
  );
}, 180_000);
afterAll(async () => {
  await running?.stop();
  await display?.close();
});

/** The window of the open box, once it can be answered. */
async function shown(firstButton = 'Áno'): Promise<ShellWindow> {
  const window = await until(async () => {
    const box = running.shell.windows().find(({ name }) => name.startsWith('message'));
    expect(await box?.evaluate('document.activeElement.textContent')).toBe(firstButton);
    return box as ShellWindow;
  });
  await untilFocused(window, display);
  return window;
}

test.each([
  [['Return'], 0],
  [['Escape'], 1],
  [['Left', 'space'], 2],
  [['alt+F4'], 1],
])(
  'the keys %j answer %i',
  async (keys, chosen) => {
    const answer = desktop.dialogs.message(QUESTION);
    const window = await shown();
    expect(await window.evaluate(`document.querySelector('p').textContent`)).toBe(QUESTION.text);
    expect(await window.evaluate('document.body.scrollHeight <= innerHeight')).toBe(true);
    await display.run('xdotool', 'key', ...keys);
    expect(await answer).toBe(chosen);
    expect(running.shell.windows()).toEqual([main]);
  },
  180_000,
);

test('a dialog for files that can not be shown says why, and nothing is chosen', async () => {
  const answer = desktop.dialogs.save({ title: 'Uložiť' });
  const box = await shown('Ok');
  expect(await box.evaluate(`document.querySelector('p').textContent`)).toBe('Dialóg sa nedá zobraziť: bez displeja');
  await display.run('xdotool', 'key', 'Return');
  expect(await answer).toBeNull();
}, 180_000);

test('without a browser the system’s own box is shown', async () => {
  await running.shell.stop();
  expect(await desktop.dialogs.message(QUESTION)).toBe(0);
  expect(system.calls).toHaveLength(2);
}, 180_000);
