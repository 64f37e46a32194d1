import type { DekurzJSON } from 'shared/entry-json';

/** The filter of a patient's history. */
export interface SessionsFilter {
  /** Which filter, and what it looks for. */
  readonly config: false | { readonly name: string; readonly data?: unknown };
  readonly apply: boolean;
}

type Filtered = object & { readonly data?: DekurzJSON };

const filters: Readonly<Record<string, (item: Filtered, argument: unknown) => boolean>> = {
  /** Entries with at least one section of the given code or codes. */
  'contains-sections': ({ data }, codes) =>
    codes === undefined || codes === null || [codes].flat().some((code) => Boolean(data?.[String(code)]?.length)),
};

/** The keys of the records that the filter lets through. */
export function applyFilters(
  items: Readonly<Record<string, Filtered>>,
  keys: readonly string[],
  filter: SessionsFilter | undefined,
): readonly string[] {
  const config = filter?.apply && filter.config;
  const test = config && Object.hasOwn(filters, config.name) ? filters[config.name] : undefined;
  if (!config || !test) return keys;
  return keys.filter((key) => test(items[key] ?? {}, config.data));
}
