// Serves practices to the tests of one file. An error that nobody has caught ends it, as it ends the server.
import { cpSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import Libsql from 'libsql';
import { servePractice } from '../../dist/server/serve-practice.js';

process.umask(0o077);

const output = { error: console.error, user: () => {} };
const served = new Map();

/** A practice that was begun and closed at once. Others go on with a copy of it: most of a first start is the hash of the passwords. */
let begun;
async function begin(options) {
  const data = mkdtempSync(join(tmpdir(), 'vesk-begun-'));
  process.on('exit', () => rmSync(data, { recursive: true }));
  await (await servePractice({ ...options, data }, output)).close();
  const db = new Libsql(join(data, 'practice.db'));
  db.exec("DELETE FROM setting WHERE name IN ('installation', 'replicationId', 'replicationToken')"); // each has its own
  db.exec('PRAGMA wal_checkpoint(TRUNCATE)');
  db.close();
  return data;
}

const tasks = {
  async open(id, options) {
    if (options.empty && readdirSync(options.data).length === 0) {
      begun ??= begin(options);
      cpSync(await begun, options.data, { recursive: true, filter: (path) => !/(logs|-shm|-wal)$/.test(path) });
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
