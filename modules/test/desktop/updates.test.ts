import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import { openConfig } from '../../config.ts';
import type { Host } from '../../host.ts';
import { registerUpdates } from '../../qvupdater.ts';
import type { System } from '../../shell/desktop/system.ts';
import type { MenuItem, ShellWindow } from '../../shell/types.ts';
import { startShell, type TestShell, until } from '../shell/fixture.ts';

const NO = 'Nie, pripomenúť neskôr.';
const YES = 'Áno, nainštalovať novú verziu teraz!';

let running: TestShell;
let window: ShellWindow;
let server: Server;
let baseUrl: string;
let folder: string;

beforeAll(async () => {
  server = createServer(({ url }, response) => {
    if (url === '/updates/veskui%20broken.exe') {
      response.writeHead(200, { 'content-length': 100_000 }).write('a');
      return setTimeout(() => response.destroy(), 200);
    }
    response.writeHead(url?.startsWith('/updates/') ? 200 : 404).end(url);
  }).listen(0, '127.0.0.1');
  running = await startShell({ 'main.html': '<title>Karta</title>', 'res/working.html': '<title>Pracujem</title>' });
  baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}/updates`;
  window = await running.shell.open({ name: 'main', hostAccess: true }, running.shell.pageUrl('main.html'));
}, 180_000);
afterAll(async () => {
  await running?.stop();
  server?.close();
}, 180_000);
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'updates-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

interface Surroundings {
  readonly answers?: readonly string[];
  readonly signer?: string;
  readonly refused?: boolean;
  readonly enabled?: boolean;
  readonly platform?: NodeJS.Platform;
  readonly publisher?: string;
}

const ends: (() => void)[] = [];

/** The updater in a program of version 7.15.2, with the page that tells it of updates; `seen` is what users get to see. */
function start({
  answers = [],
  signer = 'Vesk',
  refused = false,
  enabled = true,
  platform = 'win32',
  publisher = 'Vesk',
}: Surroundings = {}) {
  for (const end of ends.splice(0)) end(); // the program before
  const handleSync: typeof running.shell.handleSync = (...handler) => {
    const end = running.shell.handleSync(...handler);
    ends.push(end);
    return end;
  };
  const seen: string[] = [];
  const left = [...answers];
  const started: { readonly file: string; readonly line: string; readonly content: string }[] = [];
  let step: (() => Promise<boolean>) | undefined;
  const run: System['run'] = async (_file, _args, { environment } = {}) => {
    const { file, line } = JSON.parse(environment?.VESK_REQUEST ?? '');
    const answer = Buffer.from(JSON.stringify({ answer: signer })).toString('base64');
    if (line === undefined) return { code: 0, output: answer, errors: '' };
    if (refused) return { code: 1, output: '', errors: 'refused' };
    started.push({ file: basename(file), line, content: readFileSync(file, 'utf8') });
    return { code: 0, output: answer, errors: '' };
  };
  const config = openConfig(folder);
  config.set('publisher', publisher);
  const items: MenuItem[] = [];
  const host = {
    ...{ config, shell: { ...running.shell, handleSync }, versionInfo: 'VeskUI 7.15.2', applicationFolder: folder, log: () => {} },
    options: { 'updater.enable': enabled },
    trayItems: { items, changed: () => seen.push('tray') },
    desktop: {
      dialogs: {
        async message({ title, text, buttons }: { title: string; text: string; buttons: string[] }) {
          seen.push(buttons.length > 1 ? text : title);
          return buttons.indexOf(buttons.length > 1 ? (left.shift() ?? NO) : 'Ok');
        },
      },
    },
    mainWindow: Promise.resolve({
      window,
      quitAfter: async (last: () => Promise<boolean>) => {
        await window.evaluate('"the page saves"');
        step = last;
      },
    }),
  } as unknown as Host;
  registerUpdates(host, { platform, environment: {}, run });
  return {
    seen,
    started,
    items,
    tell: (updates: object, from = baseUrl) =>
      window.evaluate<[string, boolean]>(
        `[host.sendSync('ui-update-ready', ${JSON.stringify({ updates, baseUrl: from })}), host.sendSync('ui-update-offered')]`,
      ),
    /** The page has saved. Answers whether the program ends then. */
    saved: () => until(() => (step ? step() : Promise.reject(new Error('nobody wants to quit')))),
    wantsToQuit: () => step !== undefined,
  };
}

const list = (file: string, definition: object = {}, code = 'win') => ({
  [`ui-${code}`]: { [file]: { ver: '7.16.0', type: 'nsis', ...definition } },
});
const QUESTION = 'Sú dostupné nové aktualizácie. (VeskUI 7.16.0)\nChcete reštartovať a aktualizovať aplikáciu teraz ?';

test('who puts an update off finds it in the tray menu, once', async () => {
  const { tell, seen, items, started, saved } = start({ answers: [NO, NO, YES] });
  expect(await tell(list('veskui.exe'))).toEqual(['', true]);
  expect(await tell(list('veskui.exe'))).toEqual(['', true]);
  expect(seen).toEqual([QUESTION, 'tray', QUESTION]);
  expect(items.map(({ label }) => label)).toEqual([undefined, 'Aktualizovať na VeskUI 7.16.0']);
  items[1]?.click?.({ shift: false, ctrl: false });
  expect(await saved()).toBe(true);
  expect(started).toHaveLength(1);
}, 180_000);

test('who agrees has it downloaded at once, and started when the page has saved', async () => {
  const { tell, seen, started, saved } = start({ answers: [YES] });
  const both = { ...list('veskui 7.exe'), ...list('sub//veskui-x.exe', {}, `win${process.arch}`) };
  expect(await tell(both, `${baseUrl}/`)).toEqual(['', true]);
  expect(started).toEqual([]);
  expect(await saved()).toBe(true);
  expect(started).toEqual([
    { file: 'veskui 7.exe', line: '"--updated"', content: '/updates/veskui%207.exe' },
    { file: 'veskui-x.exe', line: '"--updated"', content: '/updates/sub/veskui-x.exe' },
  ]);
  expect(seen).toHaveLength(1);
  expect(running.shell.windows()).toEqual([window]);
}, 180_000);

test('an installer from a shared folder starts as it was examined, whatever lies there by then', async () => {
  const { tell, started, saved } = start({ answers: [YES] });
  writeFileSync(join(folder, 'veskui.exe'), 'examined');
  await tell(list('veskui.exe'), folder);
  writeFileSync(join(folder, 'veskui.exe'), 'another');
  expect(await saved()).toBe(true);
  expect(started).toMatchObject([{ file: 'veskui.exe', content: 'examined' }]);
}, 180_000);

test.each<[string, string, Surroundings]>([
  ['signed by somebody else', 'veskui.exe', { signer: 'Somebody' }],
  ['broken off', 'veskui broken.exe', {}],
  ['not among the updates', '../veskui.exe', {}],
])(
  'an installer that is %s is told and not started, and keeps nobody out',
  async (_, file, surroundings) => {
    const { tell, seen, started, wantsToQuit } = start({ answers: [YES], ...surroundings });
    expect(await tell(list(file))).toEqual(['', false]);
    expect([seen, started, wantsToQuit()]).toEqual([[QUESTION, 'Problém stiahnutia aktualizácie'], [], false]);
  },
  180_000,
);

test('the program goes on when the user refuses the installer its rights', async () => {
  const { tell, seen, saved } = start({ answers: [YES], refused: true });
  await tell(list('veskui.exe'));
  expect(await saved()).toBe(false);
  expect(seen.at(-1)).toBe('Problém stiahnutia aktualizácie');
}, 180_000);

test('nobody is asked about what isn’t newer, is for others, or can’t be installed here', async () => {
  const { tell, seen } = start();
  for (const updates of [
    list('veskui.exe', { ver: '7.15.2' }),
    list('veskui.exe', { semver: '^7.15.0' }),
    list('veskui.exe', { type: 'zip' }),
    list('veskui.exe', { ver: undefined }),
    list('veskui.exe', {}, 'winother'),
    list('veskui.exe', {}, 'linux'),
    list('veskmd.exe'),
    list('other.exe'),
    { 'ui-win': 'veskui.exe' },
  ])
    expect([updates, await tell(updates)]).toEqual([updates, ['', false]]);
  for (const elsewhere of [{ platform: 'linux' }, { publisher: '' }, { enabled: false }] as const) {
    const other = start(elsewhere);
    expect(await other.tell(list('veskui.exe'))).toEqual(['', false]);
    expect(other.seen).toEqual([]);
  }
  expect(seen).toEqual([]);
}, 180_000);
