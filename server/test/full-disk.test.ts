import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import { Attachments } from '#attachments';
import { openBackups } from '#backup';
import { openDatabase } from '#database';
import type { Log } from '#log';
import type { ReplicationStore } from '#replication/store';
import { newFolder, startServer } from './server-process.ts';

const disk = vi.hoisted(() => ({ bavail: 1_000_000_000, bsize: 1 }));
vi.mock('node:fs', async (original) => ({ ...(await original<typeof import('node:fs')>()), statfsSync: () => disk }));

test('photographs and backups leave room for what is written in the surgery', async () => {
  const data = newFolder();
  const db = openDatabase(data);
  onTestFinished(() => db.close());
  const attachments = new Attachments(join(data, 'attachments'), db, { error: console.error } as Log);
  const store = (name: string) => attachments.store('7501011111', { name, content: Buffer.alloc(5_000_000) });
  await store('a.jpg');
  disk.bavail = 204_000_000;
  await expect(store('b.jpg')).rejects.toMatchObject({ code: 'ENOSPC' });
  expect(readdirSync(join(data, 'attachments', '7501011111'))).toEqual(['a.jpg']);

  const backups = openBackups(data, { attachments, db, replicas: { copyTo: async () => {} } as unknown as ReplicationStore });
  const isRefused = async () => {
    await expect(backups.create()).rejects.toMatchObject({ code: 'ENOSPC' });
    expect([backups.list(), existsSync(join(backups.folder, 'unfinished'))]).toEqual([[], false]);
  };
  await isRefused();
  // While it is copied the database itself would take the last room.
  attachments.remove('7501011111/a.jpg');
  disk.bavail = 200_010_000;
  await isRefused();
});

test('a server whose disk is full goes on: another one could not start', async () => {
  const full = `setTimeout(() => { throw Object.assign(new Error('no space left on device'), { code: 'ENOSPC' }); }, 100)`;
  const script = `process.on('newListener', (event) => event === 'uncaughtException' && ${full})`;
  vi.stubEnv('NODE_OPTIONS', `--import=data:text/javascript,${encodeURIComponent(script)}`);
  const server = await startServer(newFolder());
  await vi.waitFor(() => expect(server.output()).toContain('server failed'), { timeout: 10_000 });
  await pause(300);
  expect((await server.call('GET', '/_status')).status).toBe(200);
  vi.unstubAllEnvs();
});
