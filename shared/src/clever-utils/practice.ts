import { hrModes, hrReportingFilter } from '../cs/entries.ts';
import { type AppoType, appoDefaults, appoTypes } from '../cs/practice.ts';
import type { DekurzJSON, DekurzSectionRecord } from '../entry-json.ts';
import { mergeDeep } from '../merge-deep.ts';
import type { HrDocument, HrReportingDocument } from '../records.ts';

/** The types of appointments of an identity, complete: those of its settings, else the usual ones. */
export const cleanAppointmentTypes = (
  types: readonly Partial<AppoType>[] | Readonly<Record<string, Partial<AppoType>>> = appoTypes,
): (Partial<AppoType> & typeof appoDefaults & Pick<AppoType, 'id'>)[] =>
  Object.values(types).map(
    (type, index) => ({ ...appoDefaults, ...type, id: type.id ?? String(index) }) as ReturnType<typeof cleanAppointmentTypes>[number],
  );

/** What an appointment is for, in words. */
export function getAppoType(
  types: readonly Partial<AppoType>[],
  { typeText, type }: { readonly typeText?: string | null; readonly type?: string | null },
): string | undefined {
  if (typeText) return typeText;
  return type ? (types.find(({ id }) => id === type)?.label ?? type) : types[0]?.label;
}

/**
 * The entry as it is reported. The regular copy takes the place of the sections that a report may hold; a corrective or
 * additive copy stands for itself. `highestOrder` is the last place in the entry: the copy's sections come behind it.
 */
export function mergeHrReporting(mode: string, entry: HrDocument, copy: HrReportingDocument, highestOrder: number): object {
  if (mode !== hrModes.rProper) return mergeDeep({}, copy);
  const merged = mergeDeep({}, entry) as unknown as HrDocument;
  if (!copy.data) return merged;
  const data: DekurzJSON = { ...merged.data };
  for (const code of hrReportingFilter.rProper as readonly string[]) {
    const sections = copy.data[code];
    if (sections)
      data[code] = sections.map(
        (section) => ({ ...mergeDeep({}, section), order: section.order + highestOrder + 1 }) as DekurzSectionRecord,
      );
    else delete data[code];
  }
  return { ...merged, data };
}

/** The number of a waiting room's database. */
export const getStackDbSuffix = (name?: string | null): number => Number(/amb-stack(\d+)/.exec(name ?? '')?.[1] ?? 0);

const isNode = (value: unknown): value is Readonly<Record<string, unknown>> => typeof value === 'object' && value !== null;

const holds = (whole: unknown, part: unknown): boolean => (isNode(part) ? isSubset(whole, part) : whole === part);

/** Whether the whole has every value of the part. Lists hold the elements of a part in any order. */
export function isSubset(whole: unknown, part: unknown): boolean {
  if (!isNode(whole) || !isNode(part)) return false;
  if (!Array.isArray(part)) return Object.entries(part).every(([key, value]) => Object.hasOwn(whole, key) && holds(whole[key], value));
  return Array.isArray(whole) && part.every((element) => whole.some((other) => holds(other, element)));
}
