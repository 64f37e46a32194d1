/*
 * Checks the keyboard test window and the window shown during work without a window of its own, on
 * a virtual X display where xdotool presses real keys. The display is started before the shell,
 * which needs its name, and is closed after it. Both tests share the shell and its window 'main',
 * and the second counts the open windows, so the first has to close what it opened.
 */
import { readFileSync } from 'node:fs';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { showDummyWindow } from '../../dummy.ts';
import type { Host } from '../../host.ts';
import { callTestHotkeys } from '../../remote-support.ts';
import { startShell, type TestShell, until, untilPainted } from '../shell/fixture.ts';
import { type Display, SMALL, startXvfb } from '../xvfb.ts';

let display: Display;
let running: TestShell;
let host: Host;

beforeAll(async () => {
  display = await startXvfb(SMALL);
  const page = (name: string) => readFileSync(new URL(`../../../res/${name}`, import.meta.url), 'utf8');
  // The two support pages are the real ones from res, while the main window gets a bare title.
  const pages = { 'res/hotkeys.html': page('hotkeys.html'), 'res/working.html': page('working.html'), 'main.html': '<title>Karta</title>' };
  running = await startShell(pages, { display: display.name });
  await running.shell.open({ name: 'main', hostAccess: true }, running.shell.pageUrl('main.html'));
  host = { shell: running.shell } as unknown as Host;
}, 180_000);
afterAll(async () => {
  await running?.stop();
  await display?.close();
});

test('the keyboard test says what each key is, and comes back when it is asked for again', async () => {
  await callTestHotkeys(host);
  const window = running.shell.window('hotkeys');
  if (!window) throw new Error('no window');
  await untilPainted(window);
  const shown = () => window.evaluate<string>("document.querySelector('main').textContent");
  expect(await shown()).toBe('hotkeys');
  // xdotool types into whatever window has the focus, so keys sent earlier could be lost.
  await until(async () => expect(await window.evaluate('document.hasFocus()')).toBe(true));
  // Alt stays down until its keyup below, so the K that follows (code 75) is still reported with
  // alt. Alt itself has code 18, and the page names it both alt and option.
  await display.run('xdotool', 'keydown', 'alt');
  await until(async () => expect(await shown()).toBe('18\nalt is pressed!\noption is pressed!'));
  await display.run('xdotool', 'key', 'k');
  await until(async () => expect(await shown()).toBe('75\nalt is pressed!\noption is pressed!'));
  await display.run('xdotool', 'keyup', 'alt');
  await display.run('xdotool', 'key', 'ctrl+shift+w'); // no key closes it
  await until(async () => expect(await shown()).toBe('87\nshift is pressed!\nctrl is pressed!\ncontrol is pressed!'));

  // The focus is moved away first, so that the second call has to bring the window back. The 87
  // left from the W shows that the page was not loaded again.
  await running.shell.window('main')?.focus();
  await callTestHotkeys(host);
  await until(async () => expect(await window.evaluate('document.hasFocus()')).toBe(true));
  expect(await shown()).toContain('87');
  await window.close();
}, 180_000);

test('what is done without a window is seen while it lasts', async () => {
  const dummy = await showDummyWindow(host);
  expect(running.shell.window('working')?.title).toBe('Pracujem...');
  await dummy.close();
  // What is left is 'main'.
  expect(running.shell.windows()).toHaveLength(1);
}, 180_000);
