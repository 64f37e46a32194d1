import { isoDate2YYYYMMDD } from '../clever-data/persons.ts';
import { hrStates, testHrState } from '../cs/entries.ts';
import type { DekurzJSON } from '../entry-json.ts';
import type { HrDocument } from '../records.ts';
import type { Checked } from './validator.ts';

/** The patient's entries of the day of the checked one, itself among them, that count; undefined when nobody knows them. */
export function entriesOfTheDay({ entry, entries, ctx }: Checked): readonly HrDocument[] | undefined {
  const day = isoDate2YYYYMMDD(entry.time);
  return (entries ?? ctx.dailyHrs?.(day))?.filter(
    ({ time, state }) => isoDate2YYYYMMDD(time) === day && !testHrState(state, hrStates.canceled),
  );
}

/** The sections of the given codes of all these entries, as if they stood in one. */
export const groupSections = (entries: readonly HrDocument[], codes: readonly string[]): DekurzJSON =>
  Object.fromEntries(codes.map((code) => [code, entries.flatMap(({ data }) => data?.[code] ?? [])]));
