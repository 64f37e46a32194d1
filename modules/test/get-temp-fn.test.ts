import { spawnSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { getTempFn, removeLeftTempFiles } from '../get-temp-fn.ts';

test('files of a program that was ended by force go with the next start, those of a running one stay', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'temp-files-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  vi.stubEnv('TMPDIR', folder);
  onTestFinished(() => void vi.unstubAllEnvs());
  const mine = getTempFn();
  writeFileSync(mine, '%PDF');
  const kept = basename(dirname(mine));
  const { pid } = spawnSync(process.execPath, ['--version']);
  const left = join(folder, kept.replace(String(process.pid), String(pid)));
  mkdirSync(left);
  writeFileSync(join(left, 'vesk.pdf'), '%PDF');
  mkdirSync(join(folder, 'vesk-others'));

  await removeLeftTempFiles();
  expect(readdirSync(folder).sort()).toEqual(['vesk-others', kept].sort());
  expect(readdirSync(join(folder, kept))).toEqual(['vesk.pdf']);
});
