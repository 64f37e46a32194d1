/*
 * Wraps one stored section record and reads its fields by name. The wrapper holds the record
 * itself, not a copy, so an order that HrHelper writes through `toJson()` shows at once in
 * `order`. Lookups of a single field go through `#find`, which yields a FieldHelper for the
 * getters, while the two map builders walk the fields directly and return new objects.
 */
import { leadingNumber } from '../clever-utils/texts.ts';
import type { DekurzSectionRecord } from '../entry-json.ts';
import { FieldHelper, normalizePropKey } from './field-helper.ts';

export type SectionPath = readonly [code: string, position: number];

type ValueMap = Record<string, unknown>;

interface ValueReaders {
  /** The value as a number, or the default when it is empty. */
  asNumber(name: string, missing?: unknown): unknown;
  has(name: string): boolean;
}

const isMissing = (value: unknown): value is undefined | null => value === undefined || value === null;
const isEmpty = (value: unknown) => isMissing(value) || value === '';

/**
 * A stored 0 or false counts as present; undefined, null and '' do not, so `asNumber` gives the
 * default for ''.
 */
const readersOf = (values: Readonly<ValueMap>): ValueReaders => ({
  asNumber(name, missing) {
    const value = values[name];
    if (typeof value === 'number') return value;
    return isEmpty(value) ? missing : leadingNumber(value);
  },
  has: (name) => !isEmpty(values[name]),
});

/** One stored section of an entry. */
export class SectionHelper {
  sectionType: string;
  #section: DekurzSectionRecord;
  /**
   * The place at the time of creation; `useData` and later insertions leave it unchanged.
   */
  readonly path: SectionPath | undefined;

  constructor(code: string, section: DekurzSectionRecord, path?: SectionPath) {
    this.sectionType = code;
    this.#section = section;
    this.path = path;
  }

  get order(): number {
    return this.#section.order;
  }

  /** The properties of the fields that have any, under their names. */
  buildFieldPropMap(names?: readonly string[]): Record<string, ValueMap> {
    const fields = Object.entries(this.#section.value ?? {}).filter(([name]) => !names || names.includes(name));
    return Object.fromEntries(
      fields.flatMap(([name, { props }]) => {
        const entries = Object.entries(props ?? {});
        // Keys may meet after normalizing: "propCena" and "cena" both become "cena", and the later
        // one wins.
        return entries.length > 0 ? [[name, Object.fromEntries(entries.map(([key, value]) => [normalizePropKey(key), value]))]] : [];
      }),
    );
  }

  /** The fields' values by name: their texts, or in place of them what `usePropValue` and `idOverrules` prefer. */
  buildFieldValueMap(compact = false, usePropValue = false, idOverrules = false, withHelpers = false): ValueMap {
    const read = ([name, { value, props }]: [string, DekurzSectionRecord['value'][string]]): [string, unknown] => {
      // A `propValue` of 0 or '' still replaces the text here, whereas `getFieldValue` falls back
      // to the text.
      if (usePropValue && !isMissing(props?.propValue)) return [name, props.propValue];
      // The id stands in only for a non-empty text: value '' with id 5 stays ''.
      return [name, idOverrules && value && !isMissing(props?.id) ? props.id : value];
    };
    const entries = Object.entries(this.#section.value ?? {}).map(read);
    // Drops every falsy value, so a 0 taken from `propValue` goes too.
    const values = Object.fromEntries(compact ? entries.filter(([, value]) => value) : entries);
    // The readers see the map after compacting, and they replace fields named "has" or "asNumber".
    return withHelpers ? { ...values, ...readersOf(values) } : values;
  }

  getField(name: string): FieldHelper | false {
    return this.#find(name) ?? false;
  }

  #find(name: string): FieldHelper | undefined {
    const fields = this.#section.value ?? {};
    // The own-key test keeps a name like "toString" from finding an inherited member.
    return Object.hasOwn(fields, name) && fields[name] ? new FieldHelper(fields[name]) : undefined;
  }

  getProperty(name: string): unknown {
    return this.#section.props?.[name];
  }

  getSectionType(): string {
    return this.sectionType;
  }

  getValueFromField(name: string): string | undefined {
    return this.#find(name)?.getValue();
  }

  /**
   * Gives '' when the field lacks the id, but undefined when the field itself is absent.
   */
  getIdFromField(kind: string, name: string): unknown {
    return this.#find(name)?.getId(kind);
  }

  getPropertyFromField(property: string, name: string): unknown {
    return this.#find(name)?.getProperty(property);
  }

  getPropertyValueFromField(name: string): unknown {
    return this.getPropertyFromField('value', name);
  }

  getBoolFromField(name: string): unknown {
    return this.getPropertyValueFromField(name);
  }

  /** Whether it is a procedure that the patient pays: it has a price and no points. */
  isCommercialVV(): boolean {
    const props = this.#section.value?.id?.props;
    // A price of 0 still counts as a price, and 0 points count as none.
    return this.sectionType === 'vv' && !isMissing(props?.propCena) && !props?.propBody;
  }

  print(name: string): string {
    return this.getValueFromField(name) ?? '';
  }

  printProp(name: string, property: string): unknown {
    return this.getPropertyFromField(property, name) ?? '';
  }

  toJson(): DekurzSectionRecord {
    return this.#section;
  }

  useData(code: string, section: DekurzSectionRecord): this {
    this.sectionType = code;
    this.#section = section;
    return this;
  }
}
