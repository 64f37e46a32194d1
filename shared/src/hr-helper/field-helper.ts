import type { StoredFieldValue } from '../entry-json.ts';

const capital = (name: string) => name.charAt(0).toUpperCase() + name.slice(1);

/** The key under which a field stores a property: "propCena" for "cena". */
export const propKey = (name: string): string => `prop${capital(name)}`;
const idKey = (kind: string) => (kind === 'id' ? 'id' : `id${capital(kind)}`);

/** The name of a stored property: "cena" for "propCena". Ids keep their key. */
export const normalizePropKey = (key: string): string => (/^prop[^a-z]/.test(key) ? key.charAt(4).toLowerCase() + key.slice(5) : key);

export interface EzId {
  readonly ezId: string;
  readonly version: string | null;
}

/** The id of a record in the national eHealth registry, written as id, "@" and version. */
export function parseEzId(text: string, split: false): string;
export function parseEzId(text: string, split?: true): EzId;
export function parseEzId(text: string, split = true): EzId | string {
  const [ezId = '', version = null] = text.split('@');
  return split ? { ezId, version } : ezId;
}

/** What a field says to a program: its property "value", else its text. */
export const getFieldValue = ({ value, props }: StoredFieldValue): unknown => props?.propValue || value;

/** One stored field of a section. */
export class FieldHelper {
  readonly #field: StoredFieldValue;

  constructor(field: StoredFieldValue) {
    this.#field = field;
  }

  getValue(): string {
    return this.#field.value;
  }

  getId(kind = 'id'): unknown {
    return this.#field.props?.[idKey(kind)] ?? '';
  }

  /** The field's id in the national registry. */
  getEzId(split: false): string;
  getEzId(split?: true): EzId;
  getEzId(split = true): EzId | string {
    const text = String(this.getId('ezid'));
    return split ? parseEzId(text) : parseEzId(text, false);
  }

  /** A property; also an empty one counts as present. */
  getProperty(name: string, missing?: unknown): unknown {
    const props = this.#field.props ?? {};
    const key = [propKey(name), name].find((each) => Object.hasOwn(props, each));
    return key === undefined ? missing : props[key];
  }

  /** The elements of a property that is a list. */
  getPropertyAsArray(name: string): unknown[] {
    return Object.entries(this.#field.props ?? {}).flatMap(([key, value]) => (key.startsWith(`${propKey(name)}_`) ? [value] : []));
  }
}
