import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

const folders = new Set<string>();
process.on('exit', () => {
  for (const folder of folders) {
    try {
      rmSync(folder, { recursive: true, force: true });
    } catch {
      // Windows keeps what another program still shows. The others go all the same.
    }
  }
});

/** The path of a file to be, in a folder of its own that nobody else may read and that goes with the program. */
export function getTempFn(suffix = '.pdf'): string {
  const folder = mkdtempSync(join(tmpdir(), 'vesk-'));
  folders.add(folder);
  return join(folder, `vesk${suffix}`);
}
