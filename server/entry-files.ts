import { isCounted } from 'shared/cs/entries';
import { COUNTS } from '#conditions';
import type { Practice } from '#practice';
import type { Stored, StoredEntry } from '#records';

const addressesIn = (entry: Stored): string[] => {
  const quoted = JSON.stringify(entry.data ?? {}).match(/"md:\/\/[^"]+/g) ?? [];
  return [...new Set(quoted.map((address) => address.slice(1)))];
};

/** The addresses of the files that an entry has. A deleted or cancelled one has none: it may have been of somebody else. */
export const filesIn = (entry: Stored | undefined): readonly string[] =>
  entry && isCounted(entry as StoredEntry) ? addressesIn(entry) : [];

type Kept = Pick<Practice, 'attachments' | 'db' | 'records'>;

/**
 * A picture of an entry is one of the documents of the patient in whose folder it lies, as long as an entry of his has it. Somebody else's may
 * show it, too.
 */
function settle({ attachments, db, records }: Kept, address: string): void {
  const path = address.slice('md://'.length);
  const paths = attachments.has(path) ? attachments.pathsOf(path) : [];
  const owner = records.patientByCode(paths[0]?.split('/')[0] ?? '');
  if (!owner) return;
  const isNamed = (each: string) =>
    db.get(
      `SELECT id FROM hr WHERE patientId = ? AND instr(record, ?) > 0 AND ${COUNTS} LIMIT 1`,
      owner.id,
      JSON.stringify(`md://${each}`),
    );
  attachments.setLeft(path, !paths.some(isNamed));
}

/** Files may be taken out of an entry, or be deleted with it. */
export function followFiles(kept: Kept): void {
  kept.records.onChange(({ kind, former, record }) => {
    if (kind !== 'hr') return;
    const [before, now] = [filesIn(former), filesIn(record)];
    for (const address of new Set([...before, ...now])) if (before.includes(address) !== now.includes(address)) settle(kept, address);
  });
}

/** The same for those of entries that were deleted or cancelled with an older version. */
export function leaveFiles(kept: Kept): void {
  const left = kept.db.all<{ record: string }>(`SELECT record FROM hr WHERE instr(record, '"md://') > 0 AND NOT (${COUNTS})`);
  for (const entry of left.map(({ record }): Stored => JSON.parse(record))) for (const address of addressesIn(entry)) settle(kept, address);
}
