import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { openAbout, registerAbout } from '../../about.ts';
import type { Host } from '../../host.ts';
import type { ShellWindow } from '../../shell/types.ts';
import { startShell, type TestShell, until } from '../shell/fixture.ts';

let running: TestShell;

beforeAll(async () => {
  running = await startShell({}, { pages: process.cwd() });
  await running.shell.open({ name: 'main', hostAccess: true }, running.shell.pageUrl('res/wait.html'));
}, 180_000);
afterAll(() => running?.stop());
afterEach(() => vi.unstubAllEnvs());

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
    const [, window, ...more] = running.shell.windows() as [ShellWindow, ShellWindow];
    expect(more).toEqual([]);
    const text = await until(async () => {
      const shown = await window.evaluate<string>('document.body.innerText');
      expect(shown).toContain('Verzia prostredia:');
      return shown;
    });
    await press(window, 'Escape');
    await until(() => expect(window.closed).toBe(true));
    return text;
  };

  const before = await read();
  expect(before).toMatch(/vesk_trace:on/);
  expect(before).toMatch(/VESK_SECRET_KEY:nastavené/);
  expect(before).not.toMatch(/MYVESK|hidden|MD:/);

  Object.assign(helloInfo, { serverVersion: '3.2.1', serverName: 'reception', serverInfo: { endpointUrl: 'https://md.local/' } });
  expect(await read()).toMatch(/Pripojenie na MD:\s+https:\/\/md\.local\/\s+Verzia MD:\s+3\.2\.1@reception\s/);
}, 180_000);
