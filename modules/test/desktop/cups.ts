import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { chmodSync, existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { type AddressInfo, createServer } from 'node:net';
import { tmpdir, userInfo } from 'node:os';
import { join } from 'node:path';
import { expect, vi } from 'vitest';
import { installed, stop } from './programs.ts';

export const hasCups = installed('cupsd', 'lp', 'lpadmin');

/** A printing system of the test's own, with the printers "Recepty", which is the default one, and "Druha". */
export async function startCups() {
  /** What reached the printer, job by job. */
  const jobs: Buffer[] = [];
  const printer = createServer((socket) => {
    const chunks: Buffer[] = [];
    socket.on('data', (chunk) => chunks.push(chunk));
    socket.on('end', () => jobs.push(Buffer.concat(chunks)));
  });
  await once(printer.listen(0, '127.0.0.1'), 'listening');

  const folder = mkdtempSync(join(tmpdir(), 'cups-'));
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
  const environment = { ...process.env, CUPS_SERVER: socket, PATH: `${process.env.PATH}:/usr/sbin` };
  const cupsd = spawn('cupsd', ['-f', '-c', join(folder, 'cupsd.conf'), '-s', join(folder, 'files.conf')], {
    env: environment,
    stdio: 'ignore',
  });
  await vi.waitFor(() => expect(existsSync(socket)).toBe(true), 30_000);
  const lpadmin = (...args: string[]) => execFileSync('lpadmin', args, { env: environment, stdio: 'ignore' });
  const device = `socket://127.0.0.1:${(printer.address() as AddressInfo).port}`;
  lpadmin('-p', 'Recepty', '-E', '-v', device, '-m', 'raw', '-D', 'Tlačiareň v čakárni');
  lpadmin('-p', 'Druha', '-v', device, '-m', 'raw');
  lpadmin('-d', 'Recepty');

  return {
    environment,
    jobs,
    folder,
    async stop() {
      await stop(cupsd);
      printer.close();
      rmSync(folder, { recursive: true, force: true });
    },
  };
}
