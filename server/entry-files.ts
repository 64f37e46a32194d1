import { isCounted } from 'shared/cs/entries';
import { COUNTS } from '#conditions';
import type { Practice } from '#practice';
import type { Stored, StoredEntry } from '#records';

/** The addresses of the files that an entry has. A deleted or cancelled one has none: it may have been of somebody else. */
export const filesIn = (entry: Stored | undefined): readonly string[] =>
  entry && isCounted(entry as StoredEntry) ? [...new Set(JSON.stringify(entry.data ?? {}).match(/(?<=")md:\/\/[^"]+/g))] : [];

/** What is taken out of a patient's entries, or deleted with one, is none of his documents any more, until it comes back. */
export function followFiles({ attachments, db, records }: Pick<Practice, 'attachments' | 'db' | 'records'>): void {
  const isNamed = (path: string, patientId: string) =>
    db.get(
      `SELECT id FROM hr WHERE patientId = ? AND instr(record, ?) > 0 AND ${COUNTS} LIMIT 1`,
      patientId,
      JSON.stringify(`md://${path}`),
    );
  records.onChange(({ kind, former, record }) => {
    if (kind !== 'hr') return;
    const [before, now] = [filesIn(former), filesIn(record)];
    for (const address of new Set([...before, ...now])) {
      const path = address.slice('md://'.length);
      if (before.includes(address) === now.includes(address) || !attachments.has(path)) continue;
      const isLeft = !now.includes(address) && !attachments.pathsOf(path).some((each) => isNamed(each, String(former?.patientId)));
      attachments.setLeft(path, isLeft);
    }
  });
}
