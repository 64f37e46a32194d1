/** One line of a patient's log of permanent diagnoses. */
export interface TdLogItem {
  /** "td": a permanent diagnosis was recorded, "xtd": it was removed. */
  readonly s: string;
  readonly section: { readonly id?: string; readonly dispenzarizacia?: unknown; readonly from?: string | Date | null };
  /** The date of the entry that says so. */
  readonly dHr: string | Date;
  readonly ownerId?: string;
}

export interface DispensaryState {
  /** Since when the diagnosis is followed. */
  readonly d: string | Date | null;
  /** True under dispensary care, false after its end, null without any record. */
  readonly state: boolean | null;
}

/**
 * Whether the diagnosis was under dispensary care just before a position of the log, whoever recorded it.
 * An entry that isn't in the log (position -1) comes after all of it.
 */
export default function getTdDispState(diagnosis: string, position: number, log: readonly TdLogItem[]): DispensaryState {
  let result: DispensaryState = { d: null, state: null };
  for (const { s, section, dHr } of position < 0 ? log : log.slice(0, position)) {
    if (section.id !== diagnosis) continue;
    if (s === 'td' && section.dispenzarizacia) result = { d: section.from || dHr, state: true };
    else if (s === 'xtd') result = { d: null, state: false };
  }
  return result;
}
