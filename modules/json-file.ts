import { closeSync, fsyncSync, openSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { isRecord } from 'shared/is-record';

/**
 * Reads a record kept as JSON; a missing file is an empty one. What can't be read as a record is moved aside, so that
 * the next write doesn't destroy what a person may still repair.
 */
export function readJsonFile(file: string, onUnreadable: (keptAs: string) => void): Record<string, unknown> {
  try {
    const value: unknown = JSON.parse(readFileSync(file, 'utf8'));
    if (isRecord(value)) return value;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return {};
    if (!(error instanceof SyntaxError)) throw error;
  }
  const keptAs = `${file}.unreadable-${Date.now()}`;
  renameSync(file, keptAs);
  onUnreadable(keptAs);
  return {};
}

/** Replaces a file as a whole, readable by the owner only: whoever is cut off in between finds the old content or the new. */
export function replaceFile(file: string, content: string | Uint8Array): void {
  const next = `${file}.next`;
  const handle = openSync(next, 'w', 0o600);
  try {
    writeFileSync(handle, content);
    fsyncSync(handle);
  } finally {
    closeSync(handle);
  }
  renameSync(next, file);
}

export const writeJsonFile = (file: string, value: Record<string, unknown>): void =>
  replaceFile(file, `${JSON.stringify(value, null, 2)}\n`);
