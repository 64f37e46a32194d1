import { mkdtempSync, rmSync } from 'node:fs';
import { readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { isRunning } from '#single-instance';

const folders = new Set<string>();
process.on('exit', () => {
  for (const folder of folders) {
    try {
      rmSync(folder, { recursive: true, force: true });
    } catch {
      // Windows keeps what another program still shows. It goes with the next start, the others now.
    }
  }
});

/** The path of a file to be, in a folder of its own that nobody else may read and that goes with the program. */
export function getTempFn(suffix = '.pdf'): string {
  const folder = mkdtempSync(join(tmpdir(), `vesk-of-${process.pid}-`));
  folders.add(folder);
  return join(folder, `vesk${suffix}`);
}

/** Removes what is left of programs that had no time for it, as when the computer was switched off: patients' data are in it. */
export async function removeLeftTempFiles(): Promise<void> {
  for (const name of await readdir(tmpdir())) {
    const [, owner] = /^vesk-of-(\d+)-/.exec(name) ?? [];
    if (owner && !isRunning(Number(owner))) await rm(join(tmpdir(), name), { recursive: true, force: true }).catch(() => {});
  }
}
