import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { cleanup, init } from '../file-watcher.ts';
import type { Host } from '../host.ts';
import { fakeShell } from './fake-shell.ts';

let userData: string;
let folder: string;
beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  userData = mkdtempSync(join(tmpdir(), 'plugins-'));
  folder = join(userData, 'plugins');
  mkdirSync(folder);
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
  rmSync(userData, { recursive: true });
});

const write = (name: string, content: string | Uint8Array) => writeFileSync(join(folder, name), content);
const names = () => readdirSync(folder).sort();

async function start() {
  const { shell, window, sent, call } = fakeShell();
  const host = { shell, userData, log: () => {}, mainWindow: Promise.resolve({ window }), atEnd: () => {} };
  await init(host as unknown as Host);
  const told = () => sent.splice(0).map(({ payload }) => payload);
  return { told, ask: () => call('file-watcher-get-all'), poll: () => vi.advanceTimersByTime(20_000) };
}

test('a plug-in is announced, announced again when it writes anew, and gone with its files when it ends', async () => {
  const plugin = spawn('sleep', ['60']);
  write('old.lock', `${process.pid}`);
  write('old', 'port 1');
  const { told, ask, poll } = await start();
  poll();
  expect(told()).toEqual([]);

  write('scale.lock', `${plugin.pid}\n`);
  write('scale', 'port 2');
  poll();
  const { ctimeMs: ctime, size } = statSync(join(folder, 'scale'));
  const scale = { fileName: 'scale', content: 'port 2', ctime, size };
  expect(told()).toEqual([{ type: 'file-watcher-change', payload: { action: 'added', ...scale } }]);
  await ask();
  expect(told()).toEqual([{ type: 'file-watcher-all', payload: { files: expect.arrayContaining([scale]) } }]);

  await new Promise((resolve) => setTimeout(resolve, 20)); // the file gets another time
  write('scale', Uint8Array.of(0xff, 0xfe));
  poll();
  const second = statSync(join(folder, 'scale')).ctimeMs;
  expect(told()).toMatchObject([{ payload: { action: 'added', content: '//4=', ctime: second } }]);

  plugin.kill();
  await once(plugin, 'exit');
  poll();
  expect(told()).toEqual([
    { type: 'file-watcher-change', payload: { action: 'removed', fileName: 'scale', content: null, ctime: second, size: 2 } },
  ]);
  expect(names()).toEqual(['old', 'old.lock']);
});

test('only files of running plug-ins are kept', async () => {
  const lives = { running: `${process.pid}x`, foreign: '1' };
  const left = { zero: '0', negative: '-1', text: 'abc', ended: '4194304' };
  for (const [name, text] of Object.entries({ ...lives, ...left })) {
    write(`${name}.lock`, text);
    write(name, '');
  }
  write('unlocked', '');
  write('alone.lock', '0');
  mkdirSync(join(folder, 'folder'));
  await start();
  expect(names()).toEqual(['alone.lock', 'folder', 'foreign', 'foreign.lock', 'running', 'running.lock']);
});
