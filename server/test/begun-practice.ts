import { execFile } from 'node:child_process';
import { constants, cpSync, existsSync, mkdirSync, readFileSync, rmdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { promisify } from 'node:util';
import type { LoginAnswer } from 'shared/md';

/** Users who are logged in already, each for some pages. */
export type Logins = Readonly<Record<string, LoginAnswer[]>>;

const SCRIPT = join(import.meta.dirname, 'begin-practice.mjs');

/** Makes the practice that is copied. At the start of a run all processes want it at once: the first one makes it, the others wait. */
async function begin(begun: string, ...words: string[]): Promise<void> {
  const turn = `${begun}.begins`;
  while (!existsSync(begun)) {
    try {
      mkdirSync(turn);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
      await pause(50);
      continue;
    }
    try {
      if (!existsSync(begun)) await promisify(execFile)(process.execPath, [SCRIPT, begun, ...words]);
    } finally {
      rmdirSync(turn);
    }
  }
}

/**
 * Fills the folder of a new practice with a copy of one that a run of the tests begins once, unless its own lists are there: these count when
 * it begins. Measurements have none to copy: the first start makes theirs, and is busy with it for a while.
 */
export async function copyPractice(data: string, { empty = false } = {}): Promise<Logins> {
  const folder = process.env.VESK_TEST_BEGUN;
  if (!folder || ['practice.db', 'practices.json'].some((name) => existsSync(join(data, name)))) return {};
  const begun = join(folder, empty ? 'empty' : 'demo');
  await begin(begun, ...(empty ? ['empty'] : []));
  cpSync(begun, data, { recursive: true, mode: constants.COPYFILE_FICLONE });
  const file = join(data, 'logins.json');
  const logins = JSON.parse(readFileSync(file, 'utf8'));
  rmSync(file);
  return logins;
}
