import { spawn } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buildOutdated } from '../../scripts/build.mjs';

/** Where the practices are begun that tests copy. */
const newFolder = () => mkdtempSync(join(tmpdir(), 'vesk-begun-'));

/** Tests run the built server: it starts in half the time of its sources. Its practices are copies of one, which whoever comes first begins. */
export default async () => {
  await buildOutdated(['server']);
  process.env.VESK_TEST_BEGUN ??= newFolder();
  const folder = process.env.VESK_TEST_BEGUN; // of all projects of this run
  return () => rmSync(folder, { recursive: true, force: true });
};

/** Begins the one with patients already, which takes five seconds, before tests that all want it at once have started. Answers how to give it up. */
export function beginEarly() {
  const folder = newFolder();
  const begun = join(folder, 'demo');
  mkdirSync(`${begun}.begins`);
  const child = spawn(process.execPath, [join(import.meta.dirname, 'begin-practice.mjs'), begun], { stdio: 'ignore' });
  process.env.VESK_TEST_BEGUN = folder;
  return () => {
    child.kill('SIGKILL');
    rmSync(folder, { recursive: true, force: true });
  };
}
