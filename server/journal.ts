import type { Database } from '#database';

const KEPT_DAYS = 90;

interface JournalEntry {
  readonly userName: string;
  readonly action: string;
  readonly event?: string | undefined;
  /** The record that it is about. */
  readonly ref?: string | undefined;
  readonly data?: unknown;
}

/** Notes what might have to be looked up later: what pages report, and what was deleted. */
export function writeJournal(db: Database, { userName, action, event, ref, data }: JournalEntry): void {
  db.run(
    'INSERT INTO journal (time, userName, action, event, ref, data) VALUES (?, ?, ?, ?, ?, ?)',
    Date.now(),
    userName,
    action,
    event ?? null,
    ref ?? null,
    JSON.stringify(data ?? null),
  );
}

export const forgetOldJournal = (db: Database): unknown =>
  db.run('DELETE FROM journal WHERE time < ?', Date.now() - KEPT_DAYS * 24 * 3600 * 1000);
