import type { DekurzJSON, DekurzSectionRecord, StoredFieldValue } from 'shared/entry-json';

/** A field's value alone, or with its props. */
type Given = string | readonly [value: string, props: Readonly<Record<string, unknown>>];
type GivenSection = readonly [code: string, fields?: Readonly<Record<string, Given>>, props?: Readonly<Record<string, unknown>>];

/** A stored entry from its sections in their order. The third member of each gives props of the section. */
export function entry(...sections: readonly GivenSection[]): DekurzJSON {
  const json: Record<string, DekurzSectionRecord[]> = {};
  sections.forEach(([code, fields = {}, props = {}], order) => {
    const value = Object.entries(fields).map(([name, given]): [string, StoredFieldValue] => [
      name,
      typeof given === 'string' ? { value: given, props: {} } : { value: given[0], props: given[1] },
    ]);
    json[code] ??= [];
    json[code].push({ id: order + 1, order, props: { type: code, ...props }, value: Object.fromEntries(value) });
  });
  return json;
}
