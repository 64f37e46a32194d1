import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { chmodSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { type AddressInfo, createServer, type Server } from 'node:net';
import { tmpdir, userInfo } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { createDesktop } from '../../shell/desktop/desktop.ts';
import { fakePrograms, installed, stop } from './programs.ts';

const PROGRAM = { name: 'Vesk', command: ['vesk'] };

describe.skipIf(!installed('cupsd', 'lp', 'lpadmin'))('a printing system of the test’s own', () => {
  let folder: string;
  let cupsd: ChildProcess;
  let printer: Server;
  /** What reached the printer, job by job. */
  const jobs: Buffer[] = [];
  let environment: NodeJS.ProcessEnv;

  beforeAll(async () => {
    printer = createServer((socket) => {
      const chunks: Buffer[] = [];
      socket.on('data', (chunk) => chunks.push(chunk));
      socket.on('end', () => jobs.push(Buffer.concat(chunks)));
    });
    await once(printer.listen(0, '127.0.0.1'), 'listening');

    folder = mkdtempSync(join(tmpdir(), 'cups-'));
    chmodSync(folder, 0o755); // its filters run as a user of their own
    const socket = join(folder, 'socket');
    const user = userInfo().uid === 0 ? 'lp' : userInfo().username;
    for (const name of ['root', 'spool', 'cache', 'state', 'log']) mkdirSync(join(folder, name));
    const place = (key: string, name: string) => `${key} ${join(folder, name)}`;
    const files = [place('ServerRoot', 'root'), place('RequestRoot', 'spool'), place('CacheDir', 'cache'), place('StateDir', 'state')];
    const logs = [place('AccessLog', 'log/access'), place('ErrorLog', 'log/error'), place('PageLog', 'log/page')];
    writeFileSync(join(folder, 'files.conf'), [...files, ...logs, `User ${user}`, ''].join('\n'));
    const open = 'Order allow,deny\nAllow all';
    writeFileSync(
      join(folder, 'cupsd.conf'),
      `Listen ${socket}\nBrowsing Off\nWebInterface No\nDefaultAuthType None\n<Location />\n${open}\n</Location>\n<Policy default>\n<Limit All>\n${open}\n</Limit>\n</Policy>\n`,
    );
    environment = { ...process.env, CUPS_SERVER: socket, PATH: `${process.env.PATH}:/usr/sbin` };
    cupsd = spawn('cupsd', ['-f', '-c', join(folder, 'cupsd.conf'), '-s', join(folder, 'files.conf')], {
      env: environment,
      stdio: 'ignore',
    });
    await vi.waitFor(() => expect(existsSync(socket)).toBe(true), 30_000);
    const lpadmin = (...args: string[]) => execFileSync('lpadmin', args, { env: environment, stdio: 'ignore' });
    const device = `socket://127.0.0.1:${(printer.address() as AddressInfo).port}`;
    lpadmin('-p', 'Recepty', '-E', '-v', device, '-m', 'raw', '-D', 'Tlačiareň v čakárni');
    lpadmin('-p', 'Druha', '-v', device, '-m', 'raw');
    lpadmin('-d', 'Recepty');
  }, 180_000);
  afterAll(async () => {
    await stop(cupsd);
    printer.close();
    rmSync(folder, { recursive: true, force: true });
  });

  test('lists its printers and prints documents and bytes on the named one', async () => {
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
