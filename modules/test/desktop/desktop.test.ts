import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import dbus from 'dbus-next';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { createRunProgram } from '../../run-program.ts';
import { createDesktop } from '../../shell/desktop/desktop.ts';
import { fakePrograms, installed, startBus, stop } from './programs.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'desktop-'));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

/** A program that writes down its arguments, a line each. */
function recorder(name: string) {
  const file = join(folder, name);
  writeFileSync(
    file,
    `#!/bin/sh\nfor word; do printf '%s\\n' "$word"; done > '${folder}/said.next'\nmv '${folder}/said.next' '${folder}/said'\n`,
  );
  chmodSync(file, 0o755);
  return file;
}
const said = () => vi.waitFor(() => readFileSync(join(folder, 'said'), 'utf8').trimEnd().split('\n'));

const on = (platform: NodeJS.Platform, ...ends: Parameters<typeof fakePrograms>) => {
  const { calls, run } = fakePrograms(...ends);
  const command = ['C:\\Vesk\\node.exe', 'C:\\Vesk\\host.js'];
  return { calls, desktop: createDesktop({ name: 'Vesk', command, platform, environment: { HOME: folder }, run }) };
};

describe('addresses that leave the program', () => {
  test.each(['file:///etc/passwd', 'vesk:x', 'javascript:alert(1)', 'smb://server/share', '/etc/passwd', '--help', ''])(
    '%j is refused',
    async (url) => {
      const { calls, desktop } = on('linux');
      await expect(desktop.openExternal(url)).rejects.toThrow();
      expect(calls).toEqual([]);
    },
  );

  test.each([
    ['https://vesk.sk/a b?q=$(id)&x="1"', 'https://vesk.sk/a%20b?q=$(id)&x=%221%22'],
    ['mailto:jana@x.sk?subject=Správa "1" ', 'mailto:jana@x.sk?subject=Spr%C3%A1va%20%221%22'],
    ['tel:+421 900', 'tel:+421%20900'],
  ])('%s goes as one plain word', async (url, word) => {
    const linux = on('linux');
    await linux.desktop.openExternal(url);
    expect(linux.calls).toMatchObject([{ file: 'xdg-open', args: [word] }]);
    const windows = on('win32');
    await windows.desktop.openExternal(url);
    expect(windows.calls).toMatchObject([{ file: 'C:\\Windows\\System32\\rundll32.exe', args: ['url.dll,FileProtocolHandler', word] }]);
  });

  test('no shell reads it on the way, and a failure is told', async () => {
    recorder('xdg-open');
    const desktop = createDesktop({ name: 'Vesk', command: [], platform: 'linux', environment: { PATH: `${folder}:${process.env.PATH}` } });
    await desktop.openExternal('https://x.sk/$(touch here);`id`');
    expect(await said()).toEqual(['https://x.sk/$(touch%20here);%60id%60']);
    writeFileSync(join(folder, 'xdg-open'), '#!/bin/sh\nexit 3\n');
    await expect(desktop.openPath('/a')).rejects.toThrow();
  });
});

test('files are opened and shown by the system’s own programs', async () => {
  const windows = on('win32', { code: 1 }, { code: 1 }).desktop;
  await windows.openPath('C:\\a b.pdf');
  await windows.reveal('C:\\a b.pdf');
  const { calls, desktop } = on('darwin');
  await desktop.reveal('/a b.pdf');
  expect(calls).toMatchObject([{ file: '/usr/bin/open', args: ['-R', '/a b.pdf'] }]);
  const linux = on('linux'); // without a message bus
  await linux.desktop.reveal('/docs/a b.pdf');
  expect(linux.calls).toMatchObject([{ file: 'xdg-open', args: ['/docs'] }]);
});

test.skipIf(!installed('dbus-daemon'))('a file is shown by the file manager where one listens on the message bus', async () => {
  const { address, server } = await startBus(folder);
  const bus = dbus.sessionBus({ busAddress: address });
  const shown = vi.fn();
  class FileManager extends dbus.interface.Interface {
    ShowItems(files: string[]) {
      shown(files);
    }
  }
  FileManager.configureMembers({ methods: { ShowItems: { inSignature: 'ass' } } });
  bus.export('/org/freedesktop/FileManager1', new FileManager('org.freedesktop.FileManager1'));
  await bus.requestName('org.freedesktop.FileManager1', 0);
  const { calls, run } = fakePrograms();
  const environment = { DBUS_SESSION_BUS_ADDRESS: address };
  await createDesktop({ name: 'Vesk', command: [], platform: 'linux', environment, run }).reveal('/docs/a b#002.pdf');
  expect(shown.mock.calls).toEqual([[['file:///docs/a%20b%23002.pdf']]]);
  expect(calls).toEqual([]);
  bus.disconnect();
  await stop(server);
});

describe('a program that the system starts by itself', () => {
  // Every character here means something to a desktop file or to the command that it holds.
  const odd = 'a "b" $c `d` \\e 100%u';

  test.skipIf(!installed('gio', 'xdg-mime'))('links of its scheme reach it on Linux, with its own arguments unchanged', async () => {
    const environment = { PATH: process.env.PATH, HOME: folder };
    const desktop = createDesktop({ name: 'Vesk', command: [recorder('my program'), odd], platform: 'linux', environment });
    await desktop.registerScheme('vesk');
    await createRunProgram(environment)('gio', ['open', 'vesk:open?x=1&y=2'], {});
    expect(await said()).toEqual([odd, 'vesk:open?x=1&y=2']);
  });

  test('it is started at login until it is told not to', async () => {
    for (const platform of ['linux', 'darwin'] as const) {
      const { desktop } = on(platform);
      expect(await desktop.launchesAtLogin()).toBe(false);
      await desktop.setLaunchAtLogin(true);
      expect(await desktop.launchesAtLogin()).toBe(true);
      await desktop.setLaunchAtLogin(false);
      await desktop.setLaunchAtLogin(false);
      expect(await desktop.launchesAtLogin()).toBe(false);
    }
    expect(existsSync(join(folder, '.config/autostart'))).toBe(true);
  });

  test('on Windows it is kept in the registry', async () => {
    const { calls, desktop } = on('win32');
    await desktop.setLaunchAtLogin(true);
    await desktop.registerScheme('vesk');
    const command = '"C:\\Vesk\\node.exe" "C:\\Vesk\\host.js"';
    const run = ['HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Run', '/v', 'Vesk'];
    const scheme = 'HKCU\\Software\\Classes\\vesk';
    expect(calls.map(({ file }) => file)).toEqual(Array(4).fill('C:\\Windows\\System32\\reg.exe'));
    expect(calls.map(({ args }) => args)).toEqual([
      ['add', ...run, '/t', 'REG_SZ', '/d', command, '/f'],
      ['add', scheme, '/ve', '/d', 'URL:Vesk', '/f'],
      ['add', scheme, '/v', 'URL Protocol', '/d', '', '/f'],
      ['add', `${scheme}\\shell\\open\\command`, '/ve', '/d', `${command} "%1"`, '/f'],
    ]);
  });
});
