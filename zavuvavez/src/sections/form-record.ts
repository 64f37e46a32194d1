import type { FieldValue } from 'shared/entry-json';
import { htmlToText } from '../clean-html.ts';
import type { Field, FieldInput } from '../field.ts';
import { FieldSearch } from '../fields.ts';
import type { CalcCallback, Section } from '../sections.ts';
import { parseValue } from '../values.ts';
import { writeText } from '../write-html.ts';
import { writeSibling } from './definitions.ts';

/**
 * What the form of a section asks for beside its fields. The entry keeps it as JSON in a field of its own, with members that the
 * form doesn't know. A field holds HTML, so a "<" in a note is written as such.
 */
export type FormRecord = Readonly<Record<string, unknown>>;

const FORM_DATA = 'formData';

/** The record; nothing where there is none, or one that can't be read. */
export function readFormRecord(value: FieldValue | undefined): FormRecord | undefined {
  try {
    const record: unknown = JSON.parse(htmlToText(value?.value ?? ''));
    return typeof record === 'object' && record !== null && !Array.isArray(record) ? (record as FormRecord) : undefined;
  } catch {
    return undefined;
  }
}

const writeRecord = (record: FormRecord): string => writeText(JSON.stringify(record));

/** A diagnosis picked in the form comes with its name, a typed one as its code alone. */
const isCode = (value: unknown): value is string => typeof value === 'string';

interface FilledIn {
  /** The field of the diagnosis, which is looked up when only its code is known. */
  readonly diagnosis: string;
  /** A field that others work out, unless the form says what it holds. */
  readonly last?: string;
  /** What follows from the record for other fields. */
  readonly derive: (record: FormRecord) => Readonly<Record<string, FieldInput>>;
}

/** Takes the outcome of a form: what the section has fields for goes there, the rest into the record. One step back undoes it. */
export const takeForm =
  ({ diagnosis, last = '', derive }: FilledIn) =>
  (field: Field, result: unknown): void => {
    const { editor, node, parent } = field;
    const section = node?.closest('section');
    if (!editor || !node || !section || !parent || typeof result !== 'object' || result === null) return;
    const { [last]: lastValue, ...others } = result as FormRecord;
    const given = { ...others, ...(last in result && { [last]: lastValue }) };
    const isOwn = (name: string) => name !== FORM_DATA && parent.fields.some((each) => each.name === name);
    const record = Object.fromEntries(Object.entries(given).filter(([name]) => !isOwn(name)));
    const { [diagnosis]: known } = parseValue(section);
    let typed: string | undefined;
    editor.asOneStep(() => {
      for (const [name, value] of Object.entries(given).filter(([name]) => isOwn(name))) {
        if (name !== diagnosis) writeSibling(field, name, (value ?? '') as FieldInput);
        else if (!isCode(value)) writeSibling(field, name, (value ?? '') as FieldInput);
        else if (value !== String(known?.ids.id ?? '')) {
          writeSibling(field, name, value ? { value: writeText(value), ids: { id: value } } : {});
          typed = value;
        }
      }
      writeSibling(field, FORM_DATA, writeRecord(record));
      for (const [name, value] of Object.entries(derive(record))) writeSibling(field, name, value);
    });
    editor.tellChanged(section);
    editor.focusEditable(node);
    if (typed) lookUp(parent, section, diagnosis, typed);
  };

/** A code gets its name, or is marked as one that no list has. */
function lookUp({ fields }: Section, section: Element, name: string, code: string): void {
  const field = fields.find((each) => each.name === name);
  if (field instanceof FieldSearch) field._withNode(field._elementIn(section), () => void field._handleInlineSearch(writeText(code)));
}

/**
 * A section that comes without a record, new or copied, begins with what is known of the open patient: the data of the one that it
 * was copied from would go to the authorities under his name.
 */
export const beginForm =
  (begin: (patient: FormRecord) => FormRecord, derive: FilledIn['derive']): CalcCallback =>
  (section, element) => {
    const field = section.fields.find(({ name }) => name === FORM_DATA);
    const node = field?._elementIn(element);
    if (!field || !node) return;
    const known = readFormRecord(parseValue(element ?? node)[FORM_DATA]);
    const patient = field.getAppData('currentPatient')() as FormRecord | null | undefined;
    const record = known ?? (node.textContent || !patient ? undefined : begin(patient));
    if (!record) return;
    field._withNode(node, () => {
      if (!known) field.setValue(writeRecord(record), true);
      for (const [name, value] of Object.entries(derive(record))) writeSibling(field, name, value);
    });
  };

/** Parts that are there, side by side. */
export const joined = (separator: string, ...parts: readonly unknown[]): string =>
  parts
    .map((part) => String(part ?? '').trim())
    .filter(Boolean)
    .join(separator);
