import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { strToU8, zipSync } from 'fflate';
import { expect, onTestFinished, test } from 'vitest';
import { baseOf, processArchive } from '../processor.ts';

function exportFolder() {
  const base = mkdtempSync(join(tmpdir(), 'vesk-batches-'));
  onTestFinished(() => rmSync(base, { recursive: true, force: true }));
  const folder = join(base, '50419021', '2026-11');
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'earlier.csv'), 'earlier');
  return { base, folder };
}

const DEST = '50419021/2026-11';
const archive = (jobs: unknown, files: Record<string, string>, dest: unknown = DEST) => {
  const all = { ...files, '_post-proc.json': JSON.stringify({ head: { dest }, jobs }) };
  return zipSync(Object.fromEntries(Object.entries(all).map(([name, text]) => [name, strToU8(text)])));
};
const steps: string[] = [];
const how = {
  print: async (report: string, data: unknown) => Buffer.from(`${report} ${JSON.stringify(data)}`),
  onFailure: () => {},
  onStep: (step: number, of: number) => void steps.push(`${step}/${of}`),
};

test('an export replaces the earlier one, and names what it lacks', async () => {
  const { base, folder } = exportFolder();
  const jobs = [
    { cmd: 'cp', src: 'davky', dest: 'davky' },
    { cmd: 'print-pdf', src: 'data/fa.json', dest: 'faktury/FA1.pdf', data: { _print: 'doklad-fa' } },
    { cmd: 'cp', src: 'data/fa.json', dest: 'json\\' },
    { cmd: 'cp', src: 'missing.csv', dest: 'davky/' },
    { cmd: 'cp', src: 'data/fa.json', dest: '../../../outside.json' },
    { cmd: 'other', src: '', dest: '' },
  ];
  const made = await processArchive(archive(jobs, { 'davky/24.csv': 'a', 'davky/x/25.csv': 'b', 'data/fa.json': '{"a":1}' }), base, how);
  expect(made).toEqual({ folder, failed: ['missing.csv', 'data/fa.json'] });
  expect(readdirSync(folder, { recursive: true }).map(String).sort()).toEqual(
    ['davky', 'davky/24.csv', 'davky/x', 'davky/x/25.csv', 'faktury', 'faktury/FA1.pdf', 'json', 'json/fa.json'].map((path) => join(path)),
  );
  expect(readFileSync(join(folder, 'faktury', 'FA1.pdf'), 'utf8')).toBe('doklad-fa {"a":1}');
  expect([steps.at(-1), readdirSync(base), existsSync(join(base, '..', 'outside.json'))]).toEqual(['6/6', ['50419021'], false]);
});

test('an archive that is damaged or leads elsewhere leaves the earlier export alone', async () => {
  const { base, folder } = exportFolder();
  const whole = archive([], {});
  const wrong = [whole.slice(0, whole.length / 2), ...['../x', '', '.', 5, '/etc'].map((dest) => archive([], {}, dest)), archive(null, {})];
  for (const one of wrong) await expect(processArchive(one, base, how)).rejects.toThrow();
  expect([readdirSync(base), readdirSync(folder)]).toEqual([['50419021'], ['earlier.csv']]);
});

test.each([
  [
    ['', 'exports', '50419021', '2026-11'],
    ['', 'exports'],
  ],
  [
    ['', 'exports'],
    ['', 'exports'],
  ],
])('the folder above the batches: %s', (chosen, base) => expect(baseOf(join('/', ...chosen), '50419021')).toBe(join('/', ...base)));
