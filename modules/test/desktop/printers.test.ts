import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { createDesktop } from '../../shell/desktop/desktop.ts';
import { hasCups, startCups } from './cups.ts';
import { fakePrograms } from './programs.ts';

const PROGRAM = { name: 'Vesk', command: ['vesk'] };

describe.skipIf(!hasCups)('a printing system of the test’s own', () => {
  let cups: Awaited<ReturnType<typeof startCups>>;
  beforeAll(async () => {
    cups = await startCups();
  }, 180_000);
  afterAll(() => cups?.stop());

  test('lists its printers and prints documents and bytes on the named one', async () => {
    const { environment, folder, jobs } = cups;
    const { printers } = createDesktop({ ...PROGRAM, environment });
    expect(await printers.list()).toEqual([
      { name: 'Druha', description: 'Druha', isDefault: false },
      { name: 'Recepty', description: 'Tlačiareň v čakárni', isDefault: true },
    ]);

    const bytes = Uint8Array.from({ length: 300 }, (_, index) => index);
    await printers.printRaw('Recepty', bytes);
    await vi.waitFor(() => expect(jobs).toEqual([Buffer.from(bytes)]));

    const file = join(folder, '-žiadanka 1.pdf');
    writeFileSync(file, '%PDF-1.4 test');
    await printers.printPdf('Recepty', file, { copies: 2, media: 'A5', title: 'Žiadanka' });
    await vi.waitFor(() => expect(Buffer.concat(jobs.slice(1)).toString()).toBe('%PDF-1.4 test'.repeat(2)));

    await expect(printers.printPdf('Cudzia', file)).rejects.toThrow(/does not exist/);
    await expect(printers.printPdf('Recepty', `${file}x`)).rejects.toThrow();
  }, 180_000);
});

test('a computer without a printing system has no printers, and says so when it should print', async () => {
  const { printers } = createDesktop({ ...PROGRAM, platform: 'linux', environment: { PATH: '/nowhere' } });
  expect(await printers.list()).toEqual([]);
  await expect(printers.printRaw('x', new Uint8Array())).rejects.toThrow();
});

test('on Windows documents go through the PDF program, bytes to the spooler as they are', async () => {
  let printed: Buffer | undefined;
  const { calls, run } = fakePrograms();
  const windows = { ...PROGRAM, platform: 'win32', environment: {} } as const;
  const { printers } = createDesktop({
    ...windows,
    pdfProgram: 'C:\\SumatraPDF.exe',
    run: (file, args, options) => {
      const request = JSON.parse(options?.environment?.VESK_REQUEST ?? 'null');
      if (request) printed = readFileSync(request.file);
      if (request) expect(request).toMatchObject({ printer: 'Ihličková', title: 'VESK' });
      return run(file, args, options);
    },
  });
  await printers.printPdf('HP', 'C:\\a b.pdf', { copies: 3, media: 'A5' });
  expect(calls).toMatchObject([
    { file: 'C:\\SumatraPDF.exe', args: ['-print-to', 'HP', '-print-settings', '3x,paper=A5', '-silent', 'C:\\a b.pdf'] },
  ]);
  await printers.printRaw('Ihličková', Buffer.from([0x1b, 0x40])).catch(() => {});
  expect(printed).toEqual(Buffer.from([0x1b, 0x40]));
  await expect(createDesktop({ ...windows, run }).printers.printPdf('HP', 'a.pdf')).rejects.toThrow('SumatraPDF');
});
