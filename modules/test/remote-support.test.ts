import { existsSync, mkdtempSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { openConfig } from '../config.ts';
import type { Host } from '../host.ts';
import { callRemoteSupport } from '../remote-support.ts';
import type { ProgramEnd } from '../run-program.ts';
import type { System } from '../shell/desktop/system.ts';
import { fakePrograms } from './desktop/programs.ts';

let folder: string;
let file: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'support-'));
  file = join(folder, 'podpora.exe');
});
afterEach(() => rmSync(folder, { recursive: true }));

const SITE = 'https://vesk.example/site';
const signedBy = (signer: string | null) => ({ output: Buffer.from(JSON.stringify({ answer: signer })).toString('base64') });

/** Asks for remote support and answers what the user gets to see; `ends` are those of the programs that run. */
async function ask({ platform = 'win32' as NodeJS.Platform, focused = true, ends = [signedBy('Vesk'), {}] as Partial<ProgramEnd>[] } = {}) {
  const seen: string[] = [];
  const config = openConfig(folder);
  config.set('makerSite', `${SITE}/`);
  config.set('publisher', 'Vesk');
  const { calls, run } = fakePrograms(...ends);
  const host = {
    ...{ config, log: () => {} },
    desktop: { openExternal: async (url: string) => seen.push(`browser: ${url}`) },
    shell: {
      focusedWindow: async () => (focused ? {} : undefined),
      workArea: async () => ({ x: 0, y: 0, width: 1280, height: 800 }),
      pageUrl: (path: string) => path,
      open: async () => {
        seen.push('working');
        return { close: async () => seen.push('done') };
      },
      async downloadForUser(url: string, isKept: (path: string) => boolean) {
        if (existsSync(file) && isKept(file)) return file;
        seen.push(`download: ${url}`);
        writeFileSync(file, 'new');
        return file;
      },
    },
  } as unknown as Host;
  const system: System = { platform, environment: {}, run };
  // A hurried second click asks for nothing more.
  await Promise.all([callRemoteSupport(host, undefined, system), platform === 'win32' && callRemoteSupport(host, undefined, system)]);
  if (calls.some((call) => call.file === file)) seen.push(`started: ${readFileSync(file, 'utf8')}`);
  return seen;
}

const link = `${SITE}/w/podpora`;

/** A copy that was downloaded so many seconds ago. */
function keep(content: string, age = 0): void {
  writeFileSync(file, content);
  const time = Date.now() / 1000 - age;
  utimesSync(file, time, time);
}

test('the program is downloaded once a day, and started', async () => {
  expect(await ask({ focused: false })).toEqual(['working', `download: ${link}`, 'done', 'started: new']);
  keep('of today');
  expect(await ask()).toEqual(['started: of today']);
  keep('of yesterday', 86_401);
  expect(await ask()).toEqual([`download: ${link}`, 'started: new']);
});

test('what is not the maker’s is neither started nor left, and the browser opens in its place', async () => {
  keep('of somebody');
  expect(await ask({ ends: [signedBy('Somebody')] })).toEqual([`browser: ${link}`]);
  expect(existsSync(file)).toBe(false);
  expect(await ask({ ends: [signedBy('Vesk'), { code: 1 }] })).toEqual([`download: ${link}`, `browser: ${link}`, 'started: new']);
});

test('where no program can be examined, the browser opens at once', async () => {
  expect(await ask({ platform: 'linux' })).toEqual([`browser: ${SITE}/l/podpora`]);
  expect(await ask({ platform: 'darwin' })).toEqual([`browser: ${SITE}/m/podpora`]);
});
