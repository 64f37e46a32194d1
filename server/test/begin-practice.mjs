// Begins the practice of which tests have copies: `begin-practice.mjs FOLDER [empty]`.
import { mkdtempSync, readdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import Libsql from 'libsql';
import { servePractice } from '../../dist/server/serve-practice.js';

process.umask(0o077);
process.env.TZ = 'Europe/Bratislava'; // as in the tests

const [, , begun, empty] = process.argv;
/** Users who are logged in when a test begins, each with so many pages: half of what the tests' servers had to do was to check one password. */
const USERS = ['doktor', 'sestra', 'admin'];
const PAGES = 5; // at once; more would be taken for somebody who tries passwords

const login = async ({ port }, username) => {
  const body = JSON.stringify({ username, password: 'demo' });
  const headers = { 'content-type': 'application/json' };
  const answer = await fetch(`http://127.0.0.1:${port}/api/accounts/login`, { method: 'POST', headers, body });
  if (!answer.ok) throw new Error(`${username} can't log in: ${await answer.text()}`);
  return answer.json();
};

const data = mkdtempSync(`${begun}-`);
const practice = await servePractice(
  { data, empty: Boolean(empty), port: 0, network: false, fromUi: false },
  { error: console.error, user: () => {} },
);
const loginsOf = async (user) => [user, await Promise.all(Array.from({ length: PAGES }, () => login(practice, user)))];
const logins = Object.fromEntries(await Promise.all(USERS.map(loginsOf)));
writeFileSync(join(data, 'logins.json'), JSON.stringify(logins));
const db = new Libsql(join(data, 'practice.db'));
const pending = db.prepare("SELECT name FROM setting WHERE name = 'demoPatients'"); // who have no histories yet
while (pending.get()) await pause(100);
await practice.close();
db.exec("DELETE FROM setting WHERE name IN ('installation', 'replicationId')"); // each has its own
db.exec('PRAGMA wal_checkpoint(TRUNCATE)');
db.close();
for (const name of readdirSync(data)) if (/^logs$|-shm$|-wal$/.test(name)) rmSync(join(data, name), { recursive: true });
renameSync(data, begun);
