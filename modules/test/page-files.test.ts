import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { Config } from '../config.ts';
import { registerPageFiles } from '../page-files.ts';
import type { Desktop } from '../shell/types.ts';
import { fakeShell } from './fake-shell.ts';

function host(chosen: string[] | null = null) {
  const userData = mkdtempSync(join(tmpdir(), 'page-files-'));
  onTestFinished(() => rmSync(userData, { recursive: true }));
  const page = fakeShell();
  const openPath = vi.fn(async (_path: string) => {});
  const open = async () => chosen?.map((folder) => join(userData, folder));
  const config = { get: () => 'system' } as unknown as Config;
  const desktop = { dialogs: { open }, openPath } as unknown as Desktop;
  registerPageFiles({ ...page, ...{ userData, config, desktop }, pdfProgram: undefined, log: vi.fn() });
  return { ...page, userData, openPath };
}

test('files of the page stay below the chosen folder, and the answer names those that are not there', async () => {
  const { call, sent, userData } = host(['chosen']);
  const files = [
    { fn: 'a/b/nález.txt', content: 'x' },
    { fn: '../out.txt', content: 'x' },
    { fn: 'a/..\\..\\out.txt', content: 'x' },
    { fn: '/etc/c.txt', content: new Uint8Array([65]) },
    { fn: 'a/b', content: 'a folder has this name' },
    { fn: 'empty' },
  ];
  await call('ui-save-files', { files });
  expect(sent).toEqual([
    {
      channel: 'ui-save-files:re',
      payload: { folder: join(userData, 'chosen'), failed: ['../out.txt', 'a/..\\..\\out.txt', 'a/b', 'empty'] },
    },
  ]);
  expect(readdirSync(userData)).toEqual(['chosen']);
  expect(readFileSync(join(userData, 'chosen/etc/c.txt'), 'utf8')).toBe('A');
});

test('without a folder nothing is written', async () => {
  const { call, sent, userData } = host();
  await call('ui-save-files', { files: [{ fn: 'a', content: 'x' }] });
  expect([sent, readdirSync(userData)]).toEqual([[{ channel: 'ui-save-files:re', payload: null }], []]);
});

test('a PDF is shown from a folder that only the user may read', async () => {
  const { call, openPath } = host();
  await call('ui-view-pdf', { pdf: btoa('%PDF'), options: { base64: true } });
  await call('ui-view-pdf', { pdf: '%PDF é' });
  const [[one], [two]] = openPath.mock.calls as [[string], [string]];
  expect([readFileSync(one, 'utf8'), readFileSync(two, 'utf8')]).toEqual(['%PDF', '%PDF é']);
  expect(statSync(dirname(one)).mode & 0o777).toBe(0o700);
  expect(existsSync(one)).toBe(true);
});

test('the support gets the log files that there are', async () => {
  const { call, sent, userData } = host();
  mkdirSync(join(userData, 'logs'));
  writeFileSync(join(userData, 'logs/main.log'), 'záznam');
  await call('ui-read-logs');
  expect(sent).toEqual([{ channel: 'ui-read-logs:re', payload: { ui: 'záznam' } }]);
});
