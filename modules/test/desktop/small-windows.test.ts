/*
 * Runs the about window, the tray item for developer keys and the backup window against a real
 * shell, with hand-made hosts that hold just the fields these paths use. One shell is started for
 * the whole run and its window 'main' stays open, so a test that opens another window has to see
 * it closed before it ends. Pages are driven by scripts sent through evaluate, and until repeats a
 * check while its expectation still fails. Stubbed variables and spies are undone after each test,
 * because they belong to the whole process.
 */
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { openAbout, registerAbout } from '../../about.ts';
import { openBackupWindow } from '../../backup.ts';
import { openConfig } from '../../config.ts';
import type { Host } from '../../host.ts';
import type { MenuItem, ShellWindow } from '../../shell/types.ts';
import { openTray } from '../../tray-menu.ts';
import { startShell, type TestShell, until } from '../shell/fixture.ts';

let running: TestShell;

beforeAll(async () => {
  running = await startShell({}, { pages: process.cwd() });
  await running.shell.open({ name: 'main', hostAccess: true }, running.shell.pageUrl('res/wait.html'));
}, 180_000);
afterAll(() => running?.stop());
afterEach(() => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

/**
 * The key is pasted into the script as it is, so a name with a quote in it would break the script.
 * Errors are swallowed, so callers have to wait for the effect themselves.
 */
const press = (window: ShellWindow, key: string) =>
  window.evaluate(`void dispatchEvent(new KeyboardEvent('keydown', { key: '${key}' }))`).catch(() => {}); // it may close at once

test('the window about the program says what runs here, and keeps secrets', async () => {
  vi.stubEnv('vesk_trace', 'on');
  vi.stubEnv('MYVESK', 'other');
  vi.stubEnv('VESK_SECRET_KEY', 'hidden-1');
  vi.stubEnv('VESK_CFG__SET', 'archivePassword=hidden-2');
  const helloInfo: Record<string, unknown> = {};
  const host = { shell: running.shell, userData: '/home/doktor/Vesk', helloInfo } as unknown as Host;
  registerAbout(host);
  const read = async () => {
    await openAbout(host);
    await openAbout(host);
    // Two calls of openAbout must give one window: 'main' is skipped as the first entry, and a
    // second about window would land in `more`.
    const [, window, ...more] = running.shell.windows() as [ShellWindow, ShellWindow];
    expect(more).toEqual([]);
    const text = await until(async () => {
      const shown = await window.evaluate<string>('document.body.innerText');
      expect(shown).toContain('Verzia prostredia:');
      return shown;
    });
    await press(window, 'Escape');
    // Without this wait the next read() could meet the old window and its old text.
    await until(() => expect(window.closed).toBe(true));
    return text;
  };

  const before = await read();
  expect(before).toMatch(/vesk_trace:on/);
  expect(before).toMatch(/VESK_SECRET_KEY:nastavené/);
  // MYVESK has the prefix inside the name, which is not enough to be listed. The pattern "hidden"
  // covers both the key and the password inside VESK_CFG__SET, and "MD:" must be missing while
  // helloInfo is empty.
  expect(before).not.toMatch(/MYVESK|hidden|MD:/);

  // The object the host already holds is filled in place, so the next window has to read it anew:
  // version 3.2.1 and name reception are shown as 3.2.1@reception.
  Object.assign(helloInfo, { serverVersion: '3.2.1', serverName: 'reception', serverInfo: { endpointUrl: 'https://md.local/' } });
  expect(await read()).toMatch(/Pripojenie na MD:\s+https:\/\/md\.local\/\s+Verzia MD:\s+3\.2\.1@reception\s/);
}, 180_000);

test('the support has the developer tools offered: by the tray item with a key held, for pages that load later too', async () => {
  const { shell, folder } = running;
  const main = shell.window('main') as ShellWindow;
  // The spy counts the calls and keeps real developer tools from opening.
  const toggle = vi.spyOn(main, 'toggleDevTools').mockResolvedValue();
  let menu: readonly MenuItem[] = [];
  const tray = { setMenu: (items: readonly MenuItem[]) => (menu = items), close: async () => {} };
  const host = {
    ...{ shell, config: openConfig(folder), options: {}, log: () => {}, applicationFolder: folder, atEnd: () => {} },
    ...{ desktop: { tray: async () => tray }, mainWindow: Promise.resolve({ window: main }), trayItems: { items: [] } },
  };
  await openTray(host as unknown as Host);
  const press = () => main.evaluate("void dispatchEvent(new KeyboardEvent('keydown', { key: 'F12', ctrlKey: true }))");
  // Pressed before the support has enabled the keys, this must do nothing; the single call
  // expected further down proves it.
  await press();
  const about = menu.find(({ label }) => label?.startsWith('O aplikácii'));
  // The second click must not add a second key listener, or one press would toggle twice.
  for (const _ of [1, 2]) about?.click?.({ shift: false, ctrl: true });
  await until(async () => expect(await main.evaluate('globalThis.developerKeys')).toBe(true));
  await press();
  await until(() => expect(toggle).toHaveBeenCalledOnce());
  // A reload throws away the page's globals, so developerKeys has to be set again for the new
  // document.
  await main.reload();
  await until(async () => expect(await main.evaluate('globalThis.developerKeys')).toBe(true));
  await press();
  await until(() => expect(toggle).toHaveBeenCalledTimes(2));
  // With ctrl held the item enables the keys instead of opening the about window.
  expect(shell.windows()).toEqual([main]);
}, 180_000);

test('a backup is left to the next start once the server has stopped; until then the window stays', async () => {
  const { shell, folder } = running;
  const config = openConfig(folder);
  config.set('veskBackupFolder', '/old');
  const [stopServer, relaunch] = [vi.fn(), vi.fn()];
  const open = vi.fn(async () => ['/media/záloha/2026/..'] as string[] | null);
  const host = { ...{ shell, config, relaunch }, desktop: { dialogs: { open } } } as unknown as Parameters<typeof openBackupWindow>[0];
  await openBackupWindow(host, { stopServer });
  await openBackupWindow(host, { stopServer });
  const window = shell.window('backup') as ShellWindow;
  const field = () => window.evaluate<string>("document.querySelector('input').value");
  const click = (label: string) =>
    window.evaluate(`[...document.querySelectorAll('button')].find((one) => one.innerText === '${label}').click()`);
  // Busy means that all five buttons are disabled, so the number has to follow when the window
  // gains or loses a button.
  const isBusy = (busy: boolean) =>
    until(async () => expect(await window.evaluate("document.querySelectorAll('button:disabled').length")).toBe(busy ? 5 : 0));
  await until(async () => expect(await field()).toBe('/old'));

  // A blank folder is still saved as typed, but no backup starts and the server is left running.
  await window.evaluate("document.querySelector('input').value = ' '");
  await click('... exportom');
  await isBusy(false);
  expect([config.get('veskBackupFolder'), stopServer.mock.calls]).toEqual([' ', []]);

  await click('Adresár');
  // A null answer is a dialog closed without a choice, and the path picked before it stays in the
  // field.
  open.mockResolvedValueOnce(null);
  await click('Adresár');
  expect(await field()).toBe('/media/záloha/2026/..');

  // When the server does not stop, the buttons come back and neither a stored relaunch nor a
  // restart may follow.
  stopServer.mockRejectedValueOnce(new Error('it does not stop'));
  await click('... exportom');
  await until(() => expect(stopServer).toHaveBeenCalledOnce());
  await isBusy(false);
  expect([config.get('relaunch'), relaunch.mock.calls]).toEqual([undefined, []]);

  // The promise is resolved by hand, which holds the window in its busy state long enough to try
  // Escape.
  let stopped = () => {};
  stopServer.mockReturnValueOnce(new Promise<void>((resolve) => (stopped = resolve)));
  vi.spyOn(process, 'argv', 'get').mockReturnValue(['node', 'index.js', '--hidden', '--force']);
  await click('... prírastkom');
  await isBusy(true);
  await press(window, 'Escape');
  await until(() => expect(stopServer).toHaveBeenCalledTimes(2));
  expect([window.closed, relaunch.mock.calls]).toEqual([false, []]);
  stopped();
  await until(() => expect(relaunch.mock.calls).toEqual([['--relaunch']]));
  // The path is normalized, so /media/záloha/2026/.. becomes /media/záloha. Of the two stubbed
  // arguments --force is kept and --hidden dropped, and the message for the user is added.
  expect(config.get('relaunch')).toEqual([
    ['backup', '/media/záloha', '-m', 'native-sync'],
    ['--force', '--message', 'backup-success'],
  ]);
  // relaunch is a mock, so the process lives on and the window has to be usable again.
  await isBusy(false);
  await click('Zatvoriť').catch(() => {});
  await until(() => expect(window.closed).toBe(true));
}, 180_000);
