import { afterAll, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import type { ShellWindow } from '#shell/types';
import { type Display, SMALL, startXvfb } from '../xvfb.ts';
import { startShell, type TestShell, until, untilFocused } from './fixture.ts';

let display: Display;
let running: TestShell;
let window: ShellWindow;

beforeAll(async () => {
  display = await startXvfb(SMALL);
  running = await startShell(
    {
      'text.html': '<title>Text</title><textarea id="text" autofocus></textarea>',
      'other.html': '<title>Other</title>',
    },
    { display: display.name },
  );
}, 180_000);

afterAll(async () => {
  await running?.stop();
  await display?.close();
}, 180_000);

const page = (path: string) => running.shell.pageUrl(path);
const keys = (...names: string[]) => display.run('xdotool', 'key', ...names);
const write = async (text: string) => {
  await untilFocused(window, display);
  await display.run('xdotool', 'type', text);
};
const closeBySystem = () => display.run('wmctrl', '-c', 'Text');

beforeEach(async () => {
  for (const other of running.shell.windows()) await other.close();
  window = await running.shell.open({ name: 'main', hostAccess: true }, page('text.html'));
  await untilFocused(window, display);
}, 180_000);

describe('the user closes the window', { timeout: 180_000 }, () => {
  test.each([
    ['by its close button', () => closeBySystem()],
    ['by Alt+F4', () => keys('alt+F4')],
    ['as the page asks for it', () => window.evaluate('void window.close()')],
  ])('%s, and it stays until the host agrees', async (_, close) => {
    let agreed = false;
    const asked = vi.fn(async () => {
      expect(await window.evaluate('document.title')).toBe('Text'); // the handler may ask the page
      return agreed;
    });
    window.on('close', asked);
    const closed = vi.fn();
    window.on('closed', closed);

    // Nobody has touched the page yet.
    await close();
    await until(() => expect(asked).toHaveBeenCalledTimes(1));
    await write('a word');
    await close();
    await until(() => expect(asked).toHaveBeenCalledTimes(2));
    await write(' more');
    // Every letter arrives, so no box of the browser stands in the way.
    await until(async () => expect(await window.evaluate('text.value')).toBe('a word more'));
    expect(closed).not.toHaveBeenCalled();

    agreed = true;
    await close();
    await until(() => expect(closed).toHaveBeenCalledTimes(1));
    expect(window.closed).toBe(true);
    expect(running.shell.window('main')).toBeUndefined();
  });

  test('nobody holds it', async () => {
    await closeBySystem();
    await until(() => expect(window.closed).toBe(true));
  });

  test('while the page is caught in its own script: once that is ended, the host is asked and the page saves', async () => {
    await write('a word');
    let saved = '';
    window.on('close', async () => {
      saved = await window.evaluate('text.value');
      return true;
    });
    await window.evaluate('void setTimeout(() => { for (;;); })');
    await until(async () => expect(await window.responds(500)).toBe(false)); // it begins a moment later
    await closeBySystem();
    expect(await window.responds(500)).toBe(false);
    expect(await window.wake()).toBe(true);
    await until(() => expect(window.closed).toBe(true));
    expect(saved).toBe('a word');
  });

  test('while the page waits for the host: the question comes afterwards', async () => {
    const asked = vi.fn(() => false);
    window.on('close', asked);
    let answer = (_: string) => {};
    const end = running.shell.handleSync(
      'question',
      () =>
        new Promise((resolve) => {
          answer = resolve;
        }),
    );
    const result = window.evaluate('host.sendSync("question")');
    await until(() => expect(answer).toHaveLength(1));
    await closeBySystem();
    await new Promise((resolve) => setTimeout(resolve, 2000));
    expect(asked).not.toHaveBeenCalled();
    expect(window.closed).toBe(false);
    answer('yes');
    expect(await result).toBe('yes');
    await until(() => expect(asked).toHaveBeenCalledTimes(1));
    end();
  });
});

test('a page that is left or loaded again is not closed', { timeout: 180_000 }, async () => {
  const asked = vi.fn(() => false);
  window.on('close', asked);
  await write('a word');
  await window.reload();
  const loaded = () =>
    new Promise<void>((resolve) => {
      const end = window.on('ready', () => {
        end();
        resolve();
      });
    });
  for (const [expression, url] of [
    ['location.reload()', 'text.html'],
    ['location.href = "other.html"', 'other.html'],
    ['history.back()', 'text.html'],
  ] as const) {
    const next = loaded();
    await window.evaluate(`void (${expression})`);
    await next;
    expect(window.url).toBe(page(url));
  }
  await window.load(page('other.html'));
  expect(asked).not.toHaveBeenCalled();
});

test('whoever waits for a page learns that its window was closed, and one closed as it opens is in nobody’s way', {
  timeout: 180_000,
}, async () => {
  const { shell } = running;
  const waiting = expect(window.evaluate('new Promise(() => {})')).rejects.toThrow('the window main was closed');
  await closeBySystem();
  await waiting;
  await window.focus();

  const open = () => shell.open({ name: 'other', hostAccess: false }, page('other.html'));
  for (let times = 0; times < 3; times++) {
    const opening = open();
    await vi.waitFor(async () => expect(await shell.window('other')?.close()).toBeUndefined(), { timeout: 60_000, interval: 1 });
    await (await opening).focus();
  }
  expect((await open()).closed).toBe(false);
});
