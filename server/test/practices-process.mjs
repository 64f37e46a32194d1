// Serves practices to the tests of one file. An error that nobody has caught ends it, as it ends the server.
import { cpSync, existsSync, mkdtempSync, readdirSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import Libsql from 'libsql';
import { servePractice } from '../../dist/server/serve-practice.js';

process.umask(0o077);

const output = { error: console.error, user: () => {} };
const served = new Map();

/** Begins a practice for all tests of this run, which go on with copies of it. */
async function begin(begun, options) {
  const data = mkdtempSync(`${begun}-`);
  const practice = await servePractice({ ...options, data }, output);
  const db = new Libsql(join(data, 'practice.db'));
  const pending = db.prepare("SELECT name FROM setting WHERE name = 'demoPatients'"); // who have no histories yet
  while (pending.get()) await pause(100);
  await practice.close();
  db.exec("DELETE FROM setting WHERE name IN ('installation', 'replicationId', 'replicationToken')"); // each has its own
  db.exec('PRAGMA wal_checkpoint(TRUNCATE)');
  db.close();
  for (const name of readdirSync(data)) if (/^logs$|-shm$|-wal$/.test(name)) rmSync(join(data, name), { recursive: true });
  try {
    renameSync(data, begun);
  } catch (error) {
    if (!existsSync(begun)) throw error; // another process was faster
  }
}

const tasks = {
  async open(id, options) {
    if (readdirSync(options.data).length === 0) {
      const begun = join(process.env.VESK_TEST_BEGUN, options.empty ? 'empty' : 'demo');
      if (!existsSync(begun)) await begin(begun, options);
      cpSync(begun, options.data, { recursive: true });
    }
    served.set(id, await servePractice(options, output));
    return { port: served.get(id).port };
  },
  async close(id) {
    await served.get(id)?.close();
    served.delete(id);
  },
};

process.on('message', async ({ task, id, ...options }) => {
  const answer = await tasks[task](id, options).catch((error) => ({ error: error.stack }));
  process.send({ id, ...answer });
});
process.on('disconnect', () => process.exit());
