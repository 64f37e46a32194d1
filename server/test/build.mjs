import { spawn } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buildOutdated } from '../../scripts/build.mjs';

/** Where the practices are that tests copy. */
const newFolder = () => mkdtempSync(join(tmpdir(), 'vesk-begun-'));

/** Tests run the built server: it starts in half the time of its sources. */
export default async () => {
  await buildOutdated(['server']);
  process.env.VESK_TEST_BEGUN ??= newFolder();
  const folder = process.env.VESK_TEST_BEGUN; // of all projects of this run
  return () => rmSync(folder, { recursive: true, force: true });
};

/** Begins the practice with patients, which takes five seconds, while types and lint are checked. Answers how to end that and remove it. */
export function beginEarly() {
  const folder = newFolder();
  const begun = join(folder, 'demo');
  const turn = `${begun}.begins`;
  mkdirSync(turn);
  const child = spawn(process.execPath, [join(import.meta.dirname, 'begin-practice.mjs'), begun], { stdio: 'ignore' });
  child.on('exit', () => rmSync(turn, { recursive: true, force: true })); // who waits for it goes on, or tries it himself and says why it fails
  process.env.VESK_TEST_BEGUN = folder;
  return () => {
    child.kill('SIGKILL');
    rmSync(folder, { recursive: true, force: true, maxRetries: 10 }); // what it has open is let go a moment later
  };
}
