import type { Database } from '#database';

const KEPT_DAYS = 90;
const DAY = 24 * 3600 * 1000;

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

/**
 * Each entry stays for so many days, and until as many later ones have entries of their own: a clock that is wrong for a moment
 * doesn't make everything old.
 */
export const forgetOldJournal = (db: Database): unknown =>
  db.run(
    `DELETE FROM journal WHERE time < ? AND
       time / ${DAY} < (SELECT min(day) FROM (SELECT DISTINCT time / ${DAY} AS day FROM journal ORDER BY day DESC LIMIT ${KEPT_DAYS}))`,
    Date.now() - KEPT_DAYS * DAY,
  );
