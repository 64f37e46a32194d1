import { statSync } from 'node:fs';
import { mkdir, rename, writeFile } from 'node:fs/promises';
import { dirname, extname } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { Host } from '#host';
import type { Log } from '#log';
import { collectLogs } from '#support/logs';

const LONGEST_MS = 60_000;
const LOOK_EVERY_MS = 1_000;

/** Writes what the support needs to know into a file, which appears when it is complete. An empty one says that it failed. */
export async function writeTicketData(host: Host, file: string): Promise<void> {
  const { log } = host;
  log('info', `preparing ticket into file ${file}`);
  const made = `${file}.tmp`;
  try {
    await mkdir(dirname(file), { recursive: true });
    if (!(await collectLogs(host, { password: extname(file) === '.enc', target: made }))) throw new Error('there are no data');
    await rename(made, file);
    log('info', 'ticket ready');
  } catch (error) {
    log('error', 'error preparing ticket', error);
    await writeFile(file, '').catch((failure) => log('error', 'not even an empty file could be written', failure));
  }
}

/** Tells this file from one that replaces it. */
function versionOf(file: string): string | undefined {
  const stat = statSync(file, { throwIfNoEntry: false });
  return stat && [stat.ino, stat.mtimeMs, stat.size].join();
}

/**
 * Gets ready to wait for the file, before the running program is asked for it. What lies there by now isn't it, and stays until
 * it is replaced. The answer waits, and tells whether the file came.
 */
export function expectTicketData(file: string, log: Log): () => Promise<boolean> {
  const old = versionOf(file);
  const end = Date.now() + LONGEST_MS;
  return async () => {
    log('info', `asking it to prepare ticket data to ${file} and waiting`);
    for (;;) {
      const present = versionOf(file);
      if (present && present !== old) {
        log('info', 'ticket file created, there was an error if empty');
        return true;
      }
      if (Date.now() >= end) break;
      await pause(LOOK_EVERY_MS);
    }
    log('error', `ticket preparation timeouted after ${LONGEST_MS / 1000} seconds`);
    return false;
  };
}
