import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { localSettings, registerChannels, withFolderSuffix } from '../channels.ts';
import { openConfig } from '../config.ts';
import type { Host } from '../host.ts';
import type { Dialogs } from '../shell/types.ts';
import { fakeShell, OWN_PAGES } from './fake-shell.ts';

const disk = vi.hoisted(() => ({ bavail: 1_000_000_000, bsize: 1 }));
vi.mock('node:fs', async (original) => ({ ...(await original<typeof import('node:fs')>()), statfsSync: () => disk }));

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'channels-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

/** The channels of a host whose dialogs answer as given. */
function start(dialogs: Partial<Dialogs> = {}) {
  const { shell, sent, call } = fakeShell();
  const logged: string[] = [];
  const loaded: string[] = [];
  const replaced: string[] = [];
  const refused = { fingerprint: 'AB', since: 1 };
  const log = (level: string, text: string, ...details: unknown[]) => logged.push(`${level}: ${text} ${JSON.stringify(details)}`);
  const host = {
    ...{ shell, log, pageLog: log, config: openConfig(folder), helloInfo: {}, versionInfo: 'VeskUI 1.2.3', options: {} },
    certificates: { settle: () => {}, refused: () => refused, replace: (url: string) => replaced.push(url) },
    desktop: { dialogs },
    mainWindow: Promise.resolve({ showUi: async (url: string) => loaded.push(url) }),
  } as unknown as Host;
  registerChannels(host);
  return { host, sent, call, logged, loaded, replaced };
}

test('pages get the settings of this computer and account, and no secret', () => {
  const stored = {
    pdfviewer: 'system',
    escp: 'P0',
    'win-size': {},
    secretKey: 'abc',
    local_A1_eva: { escp: 'P2' },
    local_A1_jan: { escp: 'P1', novak: { escp: 'P3' } },
    pbx: { type: 'other' },
  };
  const of = (userName: string) => ({ user: { customerInst: 'A1', userName } });
  expect(localSettings(stored, of('jan'), undefined)).toMatchObject({ pdfviewer: 'system', escp: 'P1', pbx: { type: 'other' } });
  expect(localSettings(stored, of('jan.novak'), '21')).toEqual({ pdfviewer: 'system', escp: 'P3', pbx: { type: 'viptel', kl: '21' } });
  expect(Object.keys(localSettings(stored, {}, undefined))).toEqual(['pdfviewer', 'escp', 'pbx']);
});

test('who has no room on his disk reads that once, and not with every patient what the browser makes of it', async () => {
  const told: string[] = [];
  const message = async ({ text }: { readonly text: string }) => void told.push(text.slice(0, 30));
  const { call } = start({ message: message as unknown as Dialogs['message'] });
  const closed = "InvalidStateError: Failed to execute 'transaction' on 'IDBDatabase': The database connection is closing.";
  await call('page-error', closed);
  disk.bavail = 0;
  for (const error of [closed, closed, 'TypeError: x']) await call('page-error', error);
  expect(told).toEqual(['Nastala neočakávaná chyba: Inv', 'Na disku tohto počítača nie je', 'Nastala neočakávaná chyba: Typ']);
});

test('the login is handed to the first UI page that asks', async () => {
  const { call, loaded } = start();
  const login = { uiUrl: 'http://md:3000/ui/', auth: { id: 'token' }, lastLogin: {} };
  expect(await call('md-login-get')).toBe(false);
  await call('md-login-success', login);
  expect(loaded).toEqual([login.uiUrl]);
  expect(await call('md-login-get')).toEqual(login);
  expect(await call('md-login-get')).toBe(false);
  await expect(call('md-login-success', { ...login, uiUrl: 'file:///etc/passwd' })).rejects.toThrow(/no address/);
  expect(await call('md-login-get')).toBe(false);
});

test('only the login page takes a new certificate of a server, never a page that comes from one', async () => {
  const { call, replaced } = start();
  const url = 'https://md:3000/';
  expect(await call('certificate-refused', url)).toBeUndefined();
  await call('certificate-replace', { url, fingerprint: 'AB' });
  expect(replaced).toEqual([]);
  expect(await call('certificate-refused', url, OWN_PAGES)).toMatchObject({ fingerprint: 'AB' });
  await call('certificate-replace', { url, fingerprint: 'AB' }, OWN_PAGES);
  expect(replaced).toEqual([url]);
});

test.each([
  ['/export/2024/05/a.xml', '/export/NCZI/dohody/a.xml'],
  ['/export/a.xml', '/export/NCZI/dohody/a.xml'],
  ['/2024/export/05/a.xml', '/2024/export/NCZI/dohody/a.xml'],
])('%s is saved as %s', (chosen, saved) => expect(withFolderSuffix(chosen, ['NCZI', 'dohody'])).toBe(saved));

test('a file of the page is saved where the user says, and its content stays out of the log', async () => {
  const asked: unknown[] = [];
  const { call, sent, logged } = start({
    save: async (options) => {
      asked.push(options);
      return join(folder, 'out', 'a.csv');
    },
  });
  await call('ui-dialog-save-file', { fn: 'a.csv', data: 'Novák;1', defaultPath: folder, pathStoreId: 'x' });
  expect(asked).toEqual([{ title: 'Vyberte cieľový adresár', startAt: join(folder, 'a.csv') }]);
  expect(readFileSync(join(folder, 'out', 'a.csv'), 'utf8')).toBe('Novák;1');
  expect(sent).toEqual([
    { channel: 'e2ui', payload: { type: 'save-path-ui-process-bundle', payload: { defaultPath: join(folder, 'out'), pathStoreId: 'x' } } },
  ]);
  expect(logged.join()).not.toContain('Novák');
});
