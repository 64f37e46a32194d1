import type { SectionMask } from 'shared/entry-json';
import { type MaskMap, maskEntries } from 'zavuvavez/section-masks';
import type { AppState } from '#reducers/app';
import { isListed, listedYears, yearOf } from '#reducers/patient';
import type { HistoryMode, ReportingRecord, SessionRecord } from '#reducers/patient/state';
import type { Collection } from '#reducers/slice-reducers-helpers';

/** What the history lists. */
export interface HistoryList {
  /** Store keys in display order. */
  readonly keys: readonly string[];
  /** How many entries the patient has; those that are listed begin with this year. */
  readonly total: number;
  readonly lastYear: number;
}

/** The entries of the newest years. `showYears` 0 shows all. */
export function listHistory(collection: Collection<SessionRecord>, mode: HistoryMode, showYears: number): HistoryList {
  const { items, list, storeKeys } = collection;
  const years = listedYears(collection, mode);
  const first = (showYears && years[showYears - 1]) || '';
  const keys = storeKeys.filter((key) => items[key] && isListed(items[key], mode) && yearOf(items[key]) >= first);
  const shown = keys.map((key) => Number(yearOf(items[key] as SessionRecord))).filter(Boolean); // a time may be none
  return {
    keys,
    total: list.filter((key) => items[key] && isListed(items[key], mode)).length,
    lastYear: shown.length > 0 ? Math.min(...shown) : new Date().getFullYear(),
  };
}

const none: ReadonlySet<string> = new Set();

/** The entries that the mode of the mask panel keeps back, expanded or not. */
export function maskedEntries(
  keys: readonly string[],
  items: Collection<SessionRecord>['items'],
  mode: AppState['maskPanel']['mode'],
  masks: MaskMap,
  base: SectionMask,
): ReadonlySet<string> {
  if (mode === 'all') return none;
  const read = maskEntries(masks, base);
  return new Set(
    keys.filter((key) => {
      const { isEmpty, isMarked } = read(items[key]?.data);
      return mode === 'notEmpty' ? isEmpty : !isMarked;
    }),
  );
}

export type ReportingsByEntry = ReadonlyMap<string, readonly ReportingRecord[]>;

/** The accounting copies of each entry, the one changed last first. */
export function reportingsByEntry({ items }: Collection<ReportingRecord>): ReportingsByEntry {
  const byEntry = new Map<string, ReportingRecord[]>();
  for (const copy of Object.values(items)) byEntry.set(copy.originHrId, [...(byEntry.get(copy.originHrId) ?? []), copy]);
  for (const copies of byEntry.values()) copies.sort((one, other) => ((one.mt ?? '') < (other.mt ?? '') ? 1 : -1));
  return byEntry;
}
