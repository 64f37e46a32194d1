/** The stored form of a health-record entry: what the server keeps in an entry's `data`, and templates in theirs. */
export interface DekurzJSON {
  /** Data of the entry itself, a `DekurzUtility`. (`any` only because every other key holds sections.) */
  // biome-ignore lint/suspicious/noExplicitAny: no narrower type stands beside the sections' index signature
  _?: any;
  /** The sections of each section code, in the order in which they stand in the entry. */
  [code: string]: readonly DekurzSectionRecord[];
}

export interface DekurzUtility {
  /** The last track id given in the entry. */
  tid?: number;
  /** Section id → names of its fields that have an error. */
  errors?: Record<string, string[]>;
  [other: string]: unknown;
}

export interface DekurzSectionRecord {
  id: number | string;
  /** The section's place among all sections of the entry, from 0. */
  order: number;
  tid?: number;
  /** `type` (the code) and as present `group`, `priority`, `comment`, `error`, `parent` and what the section type sets. */
  props: Record<string, unknown>;
  value: Record<string, StoredFieldValue>;
}

/** The sections of a stored list. Whatever else a program may have left in it is none, and fails no list over all patients. */
export const sectionsOf = (list: unknown): DekurzSectionRecord[] =>
  Array.isArray(list) ? list.filter((section) => typeof section === 'object' && section !== null) : [];

/** The last section of a code before another one. Sections are told apart by their place in the entry. */
export const lastBefore = (
  records: readonly DekurzSectionRecord[] | undefined,
  { order }: DekurzSectionRecord,
): DekurzSectionRecord | undefined =>
  (records ?? []).reduce<DekurzSectionRecord | undefined>(
    (last, each) => (each.order < order && (!last || each.order > last.order) ? each : last),
    undefined,
  );

/**
 * The laboratory block that a result belongs to. The editor marks the members of a block: what was typed behind it, such as today's
 * quick test, is none. Where laboratories have marked nothing, each belongs to the block before it.
 */
export function blockOf(
  { lv = [], 'b-lv': blocks = [] }: Readonly<Record<string, readonly DekurzSectionRecord[]>>,
  result: DekurzSectionRecord,
): DekurzSectionRecord | undefined {
  const { parent } = result.props ?? {};
  if (parent === undefined && lv.some(({ props }) => props?.parent !== undefined)) return undefined;
  return blocks.find(({ id }) => String(id) === String(parent)) ?? lastBefore(blocks, result);
}

export interface StoredFieldValue {
  /** HTML: of a plain field its escaped text. */
  value: string;
  /** `id`, `id` + key, `prop` + flattened key, `error`, `expr`. */
  props: Record<string, unknown>;
}

/** A field's value as rules, calculations, validators and `setValue` take it. */
export interface FieldValue {
  value: string;
  ids: Record<string, unknown>;
  props: Record<string, unknown>;
  error: string | false;
  /** The expression that gave the value, with its "=". */
  expr?: string;
}

/** Field name → value. Fields hidden at that moment are missing. */
export type SectionValues = Readonly<Record<string, FieldValue>>;

/** How the history shows the sections of one code. */
export interface SectionMask {
  hide?: boolean;
  hideEmpty?: boolean;
  collapse?: boolean;
  style?: string | number | undefined;
  /** Above 0 the section is raised, below 0 faded. */
  priority?: number;
  /** Mask field → condition that a section meets for that field to apply to it. */
  cond?: Readonly<Record<string, Readonly<Record<string, string>>>>;
}
