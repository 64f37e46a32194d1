import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { HelloAnswer } from 'shared/md';
import { innerOf } from '#http';
import type { Log } from '#log';

/** Beside the records: installers for the desktop programs of the practice, and the list of them that hello answers. */
export const UPDATES = 'updates';

const listIn = (data: string) => join(data, UPDATES, 'manifest.json');

/** People write the list, also while the server runs. One that can't be read offers nothing. */
export function readUpgrade(data: string, log: Log): HelloAnswer['upgrade'] {
  const file = listIn(data);
  try {
    const text = existsSync(file) ? readFileSync(file, 'utf8').replace(/^\ufeff/, '') : '{}';
    const { requireUpgrade, updates } = innerOf(JSON.parse(text));
    return { requireUpgrade: requireUpgrade === true, updates: innerOf(updates) };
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
