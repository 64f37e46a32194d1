// Serves practices to the tests of one file. An error that nobody has caught ends it, as it ends the server.
import { cpSync, existsSync, mkdtempSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import Libsql from 'libsql';
import { servePractice } from '../../dist/server/serve-practice.js';

process.umask(0o077);

const output = { error: console.error, user: () => {} };
const served = new Map();
const LOGINS = 'logins.json';

/** So many pages of a user are logged in when a test begins. */
const PAGES = 5;

const login = async ({ port }, username) => {
  const body = JSON.stringify({ username, password: 'demo' });
  const headers = { 'content-type': 'application/json' };
  const answer = await fetch(`http://127.0.0.1:${port}/api/accounts/login`, { method: 'POST', headers, body });
  if (!answer.ok) throw new Error(`${username} can't log in: ${await answer.text()}`);
  return answer.json();
};

/**
 * Begins a practice for all tests of this run, which go on with copies of it. Its users are logged in already: half of what the tests'
 * servers had to do was to check the same password.
 */
async function begin(begun, options) {
  const data = mkdtempSync(`${begun}-`);
  const practice = await servePractice({ ...options, data }, output);
  const logins = { doktor: [], sestra: [] };
  for (const [user, made] of Object.entries(logins)) while (made.length < PAGES) made.push(await login(practice, user));
  writeFileSync(join(data, LOGINS), JSON.stringify(logins));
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

/** The logins that a copied practice has brought along, with the token that it has made for its replicated databases. */
function loginsOf(data) {
  const file = join(data, LOGINS);
  if (!existsSync(file)) return {};
  const db = new Libsql(join(data, 'practice.db'), { readonly: true });
  const { value } = db.prepare("SELECT value FROM setting WHERE name = 'replicationToken'").get();
  db.close();
  const logins = JSON.parse(readFileSync(file, 'utf8'));
  rmSync(file);
  for (const login of Object.values(logins).flat()) login.replicationToken = value;
  return logins;
}

const tasks = {
  async open(id, options) {
    if (readdirSync(options.data).length === 0) {
      const begun = join(process.env.VESK_TEST_BEGUN, options.empty ? 'empty' : 'demo');
      if (!existsSync(begun)) await begin(begun, options);
      cpSync(begun, options.data, { recursive: true });
    }
    served.set(id, await servePractice(options, output));
    return { port: served.get(id).port, logins: loginsOf(options.data) };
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
