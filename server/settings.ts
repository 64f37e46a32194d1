import { randomInt } from 'node:crypto';
import type { Database } from '#database';

/** A value that the server keeps for itself; made once and the same ever after. */
export function settled(db: Database, name: string, make: () => string): string {
  const stored = db.get<{ value: string }>('SELECT value FROM setting WHERE name = ?', name);
  if (stored) return stored.value;
  const value = make();
  db.run('INSERT INTO setting (name, value) VALUES (?, ?)', name, value);
  return value;
}

/** Keeps another value from now on. Answers whether it differs from the one before. */
export function settledAnew(db: Database, name: string, value: string): boolean {
  if (settled(db, name, () => '') === value) return false;
  db.run('UPDATE setting SET value = ? WHERE name = ?', value, name);
  return true;
}

/** The number under which the maker knows this practice's server. */
export const installationOf = (db: Database): string => settled(db, 'installation', () => String(randomInt(10_000, 100_000)));

const VERSION = 'configVersion';

/** Tells pages whether the settings that they know are still those of the server. */
export const configVersion = (db: Database): string => settled(db, VERSION, () => '1');

export function raiseConfigVersion(db: Database): void {
  settledAnew(db, VERSION, String(Number(configVersion(db)) + 1));
}
