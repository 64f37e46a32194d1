import type { DekurzJSON, DekurzSectionRecord, StoredFieldValue } from 'shared/entry-json';
import { mergeDeep } from 'shared/merge-deep';
import { catalogueSections } from './catalogue.ts';
import { parseMarkup } from './markup.ts';
import { type Section, SectionUtility } from './sections.ts';
import { parseValue, readData } from './values.ts';
import { writeAttribute } from './write-html.ts';

/** An entry between its two forms: the markup that editor and history show, and the JSON that is stored. */

export { escapeText, getAllChildNodes } from './escape-text.ts';
export { applySectionMask, lvTypeFromSection, type MaskMap, pvTypeFromSection } from './section-masks.ts';
export {
  adjustProps,
  dataNameToPropName,
  flattenObject,
  parseValue,
  payloadToProps,
  propNameToDataName,
  quoteattr,
  styledToValue,
  unflattenObject,
  valueToStyled,
} from './values.ts';

/**
 * `configurator`: list fields drop a stored value that is no choice of theirs any more. `view`: for reading only; empty fields
 * and what the section types don't define are left out. Any other: for editing; all is carried along, so that saving loses
 * nothing.
 */
export type RenderMode = 'editor' | 'configurator' | 'view' | (string & {});

/** What the section types don't define. It travels in one attribute of the section element, neither shown nor edited. */
interface Kept {
  readonly value?: Readonly<Record<string, StoredFieldValue>>;
  /** Only of a section whose type is unknown. */
  readonly props?: Readonly<Record<string, unknown>>;
}
const KEPT = 'kept';

const carriesUnknown = (mode: RenderMode): boolean => mode !== 'view' && mode !== 'configurator';

const sectionCodes = (json: DekurzJSON): string[] => Object.keys(json).filter((code) => code !== '_');

/** Entry markup to the stored form. */
export function dekurzToJSON(html: string | Element): DekurzJSON {
  const utility: Record<string, unknown> = {};
  const errors: [string, string[]][] = [];
  const sections = new Map<string, DekurzSectionRecord[]>();
  let order = 0;
  for (const element of (typeof html === 'string' ? parseMarkup(html) : html).querySelectorAll('section')) {
    const { xId, xTid, [KEPT]: keptData, ...props } = readData(element);
    const code = element.getAttribute('data-type') ?? '';
    if (code === '_') {
      const { type: _type, ...data } = props;
      Object.assign(utility, data);
      continue;
    }
    const kept = keptData as Kept | undefined;
    const record: DekurzSectionRecord = {
      id: (xId ?? '') as number | string,
      order: order++,
      ...(xTid === undefined || xTid === '' ? {} : { tid: xTid as number }),
      props: { ...(kept?.props ?? props) },
      value: { ...parseValue(element, false), ...kept?.value },
    };
    const ofCode = sections.get(code);
    if (ofCode) ofCode.push(record);
    else sections.set(code, [record]);
    const withError = Object.keys(record.value).filter((name) => record.value[name]?.props?.error);
    if (withError.length > 0) errors.push([String(record.id), withError]);
  }
  if (errors.length > 0) utility.errors = Object.fromEntries(errors);
  return Object.fromEntries([['_', utility], ...sections]) as DekurzJSON;
}

/** Stored values of fields that the type doesn't have. */
function unknownFields(type: Section, record: DekurzSectionRecord): Kept | undefined {
  const names = new Set(type.fields.map((field) => field.name));
  const unknown = Object.entries(record.value ?? {}).filter(([name]) => !names.has(name));
  return unknown.length > 0 ? { value: Object.fromEntries(unknown) } : undefined;
}

function unknownSection(code: string, record: DekurzSectionRecord, id: number | string): string {
  const { props, value } = record;
  const attributes = { 'data-x-id': id, 'data-x-tid': record.tid, 'data-type': code, class: 'hidden', style: 'display:none' };
  const kept = JSON.stringify({ props, value } satisfies Kept);
  return `<section${Object.entries({ ...attributes, [`data-${KEPT}`]: kept })
    .map(([name, text]) => writeAttribute(name, text))
    .join('')}></section>`;
}

/**
 * One stored section to markup, through its type or the one that its props name. Nothing when there is no such type. The
 * type keeps the record's values until it is reset, unless they were only to be read.
 */
export function JSONSectionToHtml(
  type: Section | null | undefined,
  record: DekurzSectionRecord,
  fallbackId?: number | string,
  sections: readonly Section[] = catalogueSections(),
  skipEmpty = false,
  mode: RenderMode = 'editor',
): string | undefined {
  const { props = {}, value = {} } = record;
  const found = type ?? sections.find(({ code }) => code === props.type);
  if (!found) return undefined;
  // A type that an editor works with stays with the section being edited.
  const section = (found.editor ? found.clone() : found).reset();
  if (mode === 'view') section._readOf = value;
  for (const field of section.fields) {
    const stored = Object.hasOwn(value, field.name) ? value[field.name] : undefined;
    if (!stored) continue;
    const isEmpty = !stored.value || stored.value === '<br>';
    if (!skipEmpty || !isEmpty || field._offersLabel(stored.value)) field.setStoredValue(stored);
    if (mode === 'configurator') field.checkValueValid(true);
  }
  section.setProps(props);
  if (carriesUnknown(mode)) section.setProp(KEPT, unknownFields(section, record));
  const html = section.toHtml(record.id || fallbackId, record.tid);
  // What was only shown must not turn up in a section that is made of the type next.
  if (mode === 'view') section.reset();
  return html;
}

/** A stored entry to markup: its sections in their order, behind the hidden one with the entry's own data. */
export function JSONToDekurz(
  json: DekurzJSON | null | undefined,
  sections: readonly Section[] = catalogueSections(),
  mode: RenderMode = 'editor',
): string {
  const types = new Map(sections.map((section) => [section.code, section]));
  const records = sectionCodes(json ?? {}).flatMap((code) =>
    (json?.[code] ?? []).map((record) => ({ code, type: types.get(code), record })),
  );
  const shown = records.filter(({ type }) => type || carriesUnknown(mode)).sort((a, b) => (a.record.order || 0) - (b.record.order || 0));

  const { errors: _errors, ...utility } = json?._ ?? {};
  const parts = Object.keys(utility).length > 0 ? [new SectionUtility().toHtml(utility)] : [];
  const taken = new Set(shown.map(({ record }) => Number(record.id)));
  shown.forEach(({ code, type, record }, index) => {
    // A section without an id takes its place for one, unless another section has it.
    const id = record.id || (index && taken.has(index) ? getNextIdAndOrder(json ?? {}).id + index : index);
    parts.push(type ? (JSONSectionToHtml(type, record, id, sections, false, mode) ?? '') : unknownSection(code, record, id || ''));
  });
  return parts.join('');
}

/**
 * Sections as they stand, with preset values and, for the editor, defaults, in the stored form. `pairs` choose sections by
 * code and give their ids.
 */
export function sectionsToJSON(
  sections: readonly Section[],
  pairs: readonly (readonly [code: string, id: string | number])[] = sections.map(({ code }) => [code, code]),
  forEditor = true,
): DekurzJSON {
  const parts = pairs.map(([code, id]) => {
    // The type itself may serve others, who show entries without defaults.
    const section = sections.find((each) => each.code === code)?.clone();
    if (forEditor) section?.setForEditor(true);
    return section?.toHtml(id) ?? '';
  });
  return dekurzToJSON(parts.join(''));
}

/** All sections of an entry in their order. */
export function JSONToSectionsArray(json: DekurzJSON): DekurzSectionRecord[] {
  return sectionCodes(json)
    .flatMap((code) => json[code] ?? [])
    .sort((a, b) => (a.order || 0) - (b.order || 0));
}

/** The lists that an entry keeps its sections in. */
export function sectionsArrayToJSON(records: readonly DekurzSectionRecord[]): DekurzJSON {
  const lists = new Map<string, DekurzSectionRecord[]>();
  for (const record of records) {
    const code = String(record.props.type);
    const ofCode = lists.get(code);
    if (ofCode) ofCode.push(record);
    else lists.set(code, [record]);
  }
  return Object.fromEntries(lists);
}

/** Lays the source's field values over those of the target's sections with the same code and id. The target is changed. */
export function mergeValue(target: DekurzJSON, source?: DekurzJSON | null): DekurzJSON {
  if (!source) return target;
  for (const code of sectionCodes(target)) {
    const others = Object.hasOwn(source, code) ? (source[code] ?? []) : [];
    for (const record of target[code] ?? []) {
      const other = others.find(({ id }) => id === record.id);
      if (other) record.value = mergeDeep(record.value, other.value);
    }
  }
  return target;
}

/** Id and order of a section to append. */
export function getNextIdAndOrder(json: DekurzJSON): { id: number; order: number } {
  const records = sectionCodes(json).flatMap((code) => json[code] ?? []);
  const next = (numbers: readonly number[]) => Math.max(-1, ...numbers.filter(Number.isFinite)) + 1;
  return { id: next(records.map(({ id }) => Number(id))), order: next(records.map(({ order }) => order)) };
}
