import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { openConfig } from '../../config.ts';
import { runElevated, verifyProgram } from '../../programs.ts';
import type { System } from '../../shell/desktop/system.ts';
import { fakePrograms } from './programs.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'programs-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

const answer = (value: unknown) => ({ output: Buffer.from(JSON.stringify({ answer: value })).toString('base64') });
const windows = (run: System['run']): System => ({ platform: 'win32', environment: {}, run });

test('a program gets administrator rights through the helper that is installed, else from the system', async () => {
  const { calls, run } = fakePrograms(answer(null), { code: 1, errors: 'refused' }, {}, { code: 1, errors: 'refused' });
  const args = ['--dir', 'C:\\Vesk "7"\\', ''];
  await runElevated({ applicationFolder: folder }, 'C:\\a b.exe', args, { wait: true }, windows(run));
  expect(JSON.parse(calls[0]?.environment.VESK_REQUEST ?? '')).toEqual({
    file: 'C:\\a b.exe',
    line: '"--dir" "C:\\Vesk \\"7\\"\\\\" ""',
    wait: true,
  });
  await expect(runElevated({ applicationFolder: folder }, 'C:\\a.exe', [], { wait: false }, windows(run))).rejects.toThrow('refused');

  const elevate = join(folder, 'elevate.exe');
  writeFileSync(elevate, '');
  await runElevated({ applicationFolder: folder }, 'C:\\a.exe', ['--updated'], { wait: false }, windows(run));
  await expect(runElevated({ applicationFolder: folder }, 'C:\\a.cmd', [], { wait: true }, windows(run))).rejects.toThrow('refused');
  expect(calls.slice(2)).toMatchObject([
    { file: elevate, args: ['C:\\a.exe', '--updated'] },
    { file: elevate, args: ['-wait', 'C:\\a.cmd'] },
  ]);
});

test('a downloaded program counts only with a valid signature of the publisher that is set', async () => {
  const config = openConfig(folder);
  const verify = (signer: string | null, platform: NodeJS.Platform = 'win32') =>
    verifyProgram({ config }, 'C:\\a.exe', { ...windows(fakePrograms(answer(signer)).run), platform });
  expect(await verify(null)).toBe(false);
  expect(await verify('Vesk s. r. o.')).toBe(false);
  config.set('publisher', 'Vesk s. r. o.');
  expect(await verify('Vesk s. r. o.')).toBe(true);
  expect(await verify('Vesk')).toBe(false);
  expect(await verify(null)).toBe(false);
  expect(await verify('Vesk s. r. o.', 'linux')).toBe(false);
});
