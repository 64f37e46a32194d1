import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { HelloAnswer } from 'shared/md';
import { isOutdated } from 'shared/updates';
import { innerOf } from '#http';
import type { Log } from '#log';

/** Beside the records: installers for the desktop programs of the practice, and the list of them that hello answers. */
export const UPDATES = 'updates';

const listIn = (data: string) => join(data, UPDATES, 'manifest.json');

const isBehind = (program: string, updates: Readonly<Record<string, unknown>>) =>
  Object.entries(updates).some(
    ([key, files]) => key.startsWith('ui-') && Object.values(innerOf(files)).some((each) => isOutdated(program, each)),
  );

/**
 * What the list offers to a program, given by name and version. People write the list, also while the server runs; one that can't be
 * read offers nothing. It demands the update of older programs only.
 */
export function readUpgrade(data: string, log: Log, program = ''): HelloAnswer['upgrade'] {
  const file = listIn(data);
  try {
    const text = existsSync(file) ? readFileSync(file, 'utf8').replace(/^\ufeff/, '') : '{}';
    const { requireUpgrade, updates: listed } = innerOf(JSON.parse(text));
    const updates = innerOf(listed);
    return { requireUpgrade: requireUpgrade === true && isBehind(program, updates), updates };
  } catch (error) {
    log.error(`${file} can't be read`, error);
    return { requireUpgrade: false, updates: {} };
  }
}

/** The first list of the made-up practice names the version that everybody has. */
export function writeFirstUpdates(data: string, version: string): void {
  const upgrade: HelloAnswer['upgrade'] = {
    requireUpgrade: false,
    updates: { 'ui-win': { [`veskui-${version}.exe`]: { ver: version, type: 'nsis' } } },
  };
  mkdirSync(join(data, UPDATES), { recursive: true });
  if (!existsSync(listIn(data))) writeFileSync(listIn(data), `${JSON.stringify(upgrade, null, 2)}\n`);
}
