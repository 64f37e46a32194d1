import { isCounted } from 'shared/cs/entries';
import { COUNTS } from '#conditions';
import type { Practice } from '#practice';
import type { Stored, StoredEntry } from '#records';

const addressesIn = (entry: Stored): string[] => [...new Set(JSON.stringify(entry.data ?? {}).match(/(?<=")md:\/\/[^"]+/g))];

/** The addresses of the files that an entry has. A deleted or cancelled one has none: it may have been of somebody else. */
export const filesIn = (entry: Stored | undefined): readonly string[] =>
  entry && isCounted(entry as StoredEntry) ? addressesIn(entry) : [];

type Kept = Pick<Practice, 'attachments' | 'db' | 'records'>;

/** What no entry of the patient has any more is none of his documents, until it comes back. */
function settle({ attachments, db }: Omit<Kept, 'records'>, address: string, patientId: unknown): void {
  const isNamed = (path: string) =>
    db.get(
      `SELECT id FROM hr WHERE patientId = ? AND instr(record, ?) > 0 AND ${COUNTS} LIMIT 1`,
      ...[String(patientId), JSON.stringify(`md://${path}`)],
    );
  const path = address.slice('md://'.length);
  if (attachments.has(path)) attachments.setLeft(path, !attachments.pathsOf(path).some(isNamed));
}

/** Files may be taken out of an entry, or be deleted with it. */
export function followFiles({ attachments, db, records }: Kept): void {
  records.onChange(({ kind, former, record }) => {
    if (kind !== 'hr') return;
    const [before, now] = [filesIn(former), filesIn(record)];
    for (const address of new Set([...before, ...now]))
      if (before.includes(address) !== now.includes(address)) settle({ attachments, db }, address, (record ?? former)?.patientId);
  });
}

/** The same for those of entries that were deleted or cancelled with an older version. */
export function leaveFiles({ attachments, db }: Omit<Kept, 'records'>): void {
  const left = db.all<{ record: string }>(`SELECT record FROM hr WHERE instr(record, '"md://') > 0 AND NOT (${COUNTS})`);
  for (const entry of left.map(({ record }): Stored => JSON.parse(record)))
    for (const address of addressesIn(entry)) settle({ attachments, db }, address, entry.patientId);
}
