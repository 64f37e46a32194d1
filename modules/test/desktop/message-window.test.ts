import { readFileSync } from 'node:fs';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { createDesktop } from '../../shell/desktop/desktop.ts';
import { withMessageWindows } from '../../shell/desktop/message-window.ts';
import type { Desktop, ShellWindow } from '../../shell/types.ts';
import { startShell, type TestShell } from '../shell/fixture.ts';
import { type Display, startXvfb } from '../xvfb.ts';
import { fakePrograms } from './programs.ts';

const PATIENCE = { timeout: 20_000, interval: 100 };
const QUESTION = { title: 'Ukončiť', text: 'Skutočne chcete <b>ukončiť</b> VeskUI?', buttons: ['Áno', 'Nie', 'Neviem'], cancel: 1 };

let display: Display;
let running: TestShell;
let desktop: Desktop;
let main: ShellWindow;
const system = fakePrograms({ code: 0 });

beforeAll(async () => {
  display = await startXvfb();
  const page = readFileSync(new URL('../../../res/message.html', import.meta.url), 'utf8');
  running = await startShell({ 'res/message.html': page, 'main.html': '<title>Karta</title>' }, { display: display.name });
  main = await running.shell.open({ name: 'main', hostAccess: true }, running.shell.pageUrl('main.html'));
  desktop = withMessageWindows(
    createDesktop({ name: 'Vesk', command: [], platform: 'linux', environment: {}, run: system.run }),
    running.shell,
  );
}, 60_000);
afterAll(async () => {
  await running?.stop();
  await display?.close();
});

/** The window of the open box, once it can be answered. */
const shown = () =>
  vi.waitFor(async () => {
    const window = running.shell.windows().find(({ name }) => name.startsWith('message'));
    expect(await window?.evaluate('document.hasFocus() && document.activeElement.textContent')).toBe('Áno');
    return window as ShellWindow;
  }, PATIENCE);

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
  60_000,
);

test('without a browser the system’s own box is shown', async () => {
  await running.shell.stop();
  expect(await desktop.dialogs.message(QUESTION)).toBe(0);
  expect(system.calls).toHaveLength(1);
}, 60_000);
