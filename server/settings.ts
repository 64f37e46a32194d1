import type { Database } from '#database';

/** A value that the server keeps for itself; made once and the same ever after. */
export function settled(db: Database, name: string, make: () => string): string {
  const stored = db.get<{ value: string }>('SELECT value FROM setting WHERE name = ?', name);
  if (stored) return stored.value;
  const value = make();
  db.run('INSERT INTO setting (name, value) VALUES (?, ?)', name, value);
  return value;
}
