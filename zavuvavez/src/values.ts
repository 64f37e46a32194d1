import type { FieldValue, SectionValues, StoredFieldValue } from 'shared/entry-json';
import { isUnsafeKey } from 'shared/merge-deep';
import { cleanHtml, htmlToText } from './clean-html.ts';
import { parseMarkup } from './markup.ts';
import { writeAttribute, writeInner, writeText } from './write-html.ts';

/**
 * How values stand in the markup of an entry. Ids, props, errors and expressions are `data-` attributes: `data-id-atc` is
 * the id `atc`, `data-prop-value_price` the prop `price` inside `value`.
 */

export const propNameToDataName = (name: string): string => name.replace(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`);
export const dataNameToPropName = (name: string): string => name.replace(/-([a-z])/g, (_, letter: string) => letter.toUpperCase());

const lowerFirst = (text: string): string => text.charAt(0).toLowerCase() + text.slice(1);
const upperFirst = (text: string): string => text.charAt(0).toUpperCase() + text.slice(1);

/** What the text of an attribute stands for: 123 is a number, 0123 a text. */
function readTyped(text: string): unknown {
  if (text === 'true') return true;
  if (text === 'false') return false;
  if (text === 'null') return null;
  if (/^-?\d/.test(text) && String(Number(text)) === text) return Number(text);
  if (/^(?:\{.*\}|\[.*\])$/s.test(text)) {
    try {
      return JSON.parse(text);
    } catch {
      return text;
    }
  }
  return text;
}

/** The text by which an attribute keeps a value. */
const writeTyped = (value: unknown): string => (typeof value === 'object' && value !== null ? JSON.stringify(value) : String(value));

/** The `data-` attributes of an element, by prop name and typed. */
export function readData(element: Element): Record<string, unknown> {
  const data: [string, unknown][] = [];
  for (const { name, value } of element.attributes) {
    if (name.startsWith('data-')) data.push([dataNameToPropName(name.slice(5)), readTyped(value)]);
  }
  return Object.fromEntries(data);
}

/** Attributes that `readData` turns back into the same props. */
export function writeData(props: Readonly<Record<string, unknown>>): string {
  let attributes = '';
  for (const [name, value] of Object.entries(props)) {
    if (value !== undefined) attributes += writeAttribute(`data-${propNameToDataName(name)}`, writeTyped(value));
  }
  return attributes;
}

/** A nested record as one of a single level: keys joined by "_" and written as attribute names. */
export function flattenObject(record: object): Record<string, unknown> {
  const flat: [string, unknown][] = [];
  for (const [key, value] of Object.entries(record)) {
    const name = propNameToDataName(key);
    if (typeof value !== 'object' || value === null) flat.push([name, value]);
    else if (typeof value.toISOString === 'function') flat.push([name, value.toJSON() ?? '']);
    else for (const [inner, innerValue] of Object.entries(flattenObject(value))) flat.push([`${name}_${inner}`, innerValue]);
  }
  return Object.fromEntries(flat);
}

/** Neither a way behind the record nor a place that would blow a list up. */
const isUnsafePath = (path: readonly string[]): boolean =>
  path.some((part) => isUnsafeKey(part) || part === 'length' || /^\d{5}/.test(part));

/** The nested record that the keys of a flat one describe. */
export function unflattenObject(flat: unknown): unknown {
  if (typeof flat !== 'object' || flat === null || Array.isArray(flat)) return flat;
  const root: Record<string, unknown> = {};
  const made = new Set<unknown>([root]);
  for (const [key, value] of Object.entries(flat)) {
    const path = key.split('_');
    if (path.length > 1 ? isUnsafePath(path) : isUnsafeKey(key)) continue;
    const last = path.pop() as string;
    let container = root;
    path.forEach((part, index) => {
      const next = path[index + 1] ?? last;
      const present = Object.hasOwn(container, part) ? container[part] : undefined;
      if (typeof present !== 'object' || present === null) container[part] = /^\d/.test(next) ? [] : {};
      // A stored record that further keys reach into stays as it is.
      else if (!made.has(present)) container[part] = Array.isArray(present) ? [...present] : { ...present };
      made.add(container[part]);
      container = container[part] as Record<string, unknown>;
    });
    container[last] = value;
  }
  return root;
}

/** A stored value as rules and `setValue` take it. */
export function adjustProps(stored: StoredFieldValue): FieldValue {
  const ids: Record<string, unknown> = {};
  const flat: Record<string, unknown> = {};
  const adjusted: FieldValue = { value: stored.value, ids, props: flat, error: false };
  let hasProps = false;
  for (const [key, value] of Object.entries(stored.props ?? {})) {
    if (key === 'id') ids.id = value;
    else if (key.startsWith('id')) ids[lowerFirst(key.slice(2))] = value;
    else if (key.startsWith('prop')) {
      flat[lowerFirst(key.slice(4))] = value;
      hasProps = true;
    } else if (key === 'error') adjusted.error = value as string;
    else if (key === 'expr') adjusted.expr = value as string;
  }
  if (hasProps) adjusted.props = unflattenObject(flat) as Record<string, unknown>;
  return adjusted;
}

/** A search result's payload as the attributes of a field, by prop name. */
export function payloadToProps(payload: {
  readonly ids?: object | undefined;
  readonly itemId?: unknown;
  readonly props?: object | undefined;
}): Record<string, unknown> {
  const props: Record<string, unknown> = {};
  if (payload.ids) {
    for (const [key, id] of Object.entries(payload.ids)) props[key === 'id' ? 'id' : `id${upperFirst(key.toLowerCase())}`] = id;
  } else if (payload.itemId) props.id = payload.itemId;
  for (const [key, value] of Object.entries(flattenObject(payload.props ?? {})))
    props[`prop${upperFirst(dataNameToPropName(key))}`] = value;
  return props;
}

/** Name and stored value of one field element. */
export function readField(element: Element): [name: string, stored: StoredFieldValue] {
  const { name = '', ...data } = readData(element);
  const props = Object.fromEntries(Object.entries(data).filter(([key]) => !key.startsWith('ignore')));
  const value = writeInner(element);
  return [String(name), { value: element.classList.contains('styled') ? styledToValue(value) : value, props }];
}

/** The stored values of a section's fields, from its inner HTML or its element. What a show rule hides isn't read. */
function readFields(section: string | Element): Record<string, StoredFieldValue> {
  const root = typeof section === 'string' ? parseMarkup(section) : section;
  const fields: [string, StoredFieldValue][] = [];
  for (const element of root.querySelectorAll('div')) {
    if (!element.classList.contains('hidden')) fields.push(readField(element));
  }
  return Object.fromEntries(fields);
}

/** The values of a section's fields, from its inner HTML or its element. */
export function parseValue(section: string | Element, adjust?: true): SectionValues;
export function parseValue(section: string | Element, adjust: false): Record<string, StoredFieldValue>;
export function parseValue(section: string | Element, adjust = true): SectionValues | Record<string, StoredFieldValue> {
  const fields = readFields(section);
  if (!adjust) return fields;
  return Object.fromEntries(Object.entries(fields).map(([name, stored]) => [name, adjustProps(stored)]));
}

/** The coded text "[J06.9] Zápal" with code and name apart, so that either can be shown. Other texts stay as they are. */
export function valueToStyled(text: string): string {
  const [, code, name] = text.match(/^\[(.+?)\](.*)$/) ?? [];
  if (code === undefined || name === undefined) return cleanHtml(text);
  const clean = (part: string) => writeText(htmlToText(part).trim());
  return `<span class="code">${clean(code)}</span><span class="text">${clean(name)}</span>`;
}

/** The coded text of styled content. */
export function styledToValue(html: string): string {
  if (!html.includes('<')) return html;
  const content = parseMarkup(html);
  if (!content.firstElementChild) return html;
  const spans = content.querySelectorAll('span');
  if (spans.length === 2) return `[${writeText(spans[0]?.textContent ?? '')}] ${writeText(spans[1]?.textContent ?? '')}`;
  console.error('Incorrect value ', html);
  return writeText(content.textContent ?? '');
}

/** A text for an attribute of markup that is built as text. */
export function quoteattr(value: unknown, asCarriageReturn = false): string {
  return String(value)
    .replaceAll('&', '&amp;')
    .replaceAll("'", '&apos;')
    .replaceAll('"', '&quot;')
    .replaceAll('<', '&lt;')
    .replaceAll('>', '&gt;')
    .replace(/\r\n|\r|\n/g, asCarriageReturn ? '&#13;' : '\n');
}
