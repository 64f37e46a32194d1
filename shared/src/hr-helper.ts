import { isHumanDate, isISoDate, toNumber } from './clever-utils/texts.ts';
import { type DateParts, formatDate, moveDateBy, parseDate } from './dates.ts';
import deepMap from './deep-map.ts';
import type { DekurzJSON, DekurzSectionRecord } from './entry-json.ts';
import { getFieldValue, normalizePropKey, parseEzId, propKey } from './hr-helper/field-helper.ts';
import { SectionHelper, type SectionPath } from './hr-helper/section-helper.ts';
import { buildVdBlocks, simplifyVdBlocks, type VdBlock, type VdBlockOptions } from './hr-helper/vd-blocks.ts';

export { type EzId, FieldHelper, getFieldValue, normalizePropKey, parseEzId } from './hr-helper/field-helper.ts';
export { SectionHelper, type SectionPath } from './hr-helper/section-helper.ts';
export type { VdBlock, VdBlockOptions } from './hr-helper/vd-blocks.ts';

/** Anything that holds sections as an entry does. */
export interface EntryLike {
  data?: DekurzJSON;
  readonly id?: string | null;
  readonly _id?: string;
  readonly time?: string;
  readonly ts?: string;
}

/** The value at a dotted path of a record. */
export function get(record: unknown, path: string, missing?: unknown): unknown {
  let value = record;
  for (const key of path.split('.')) {
    if (typeof value !== 'object' || value === null || !Object.hasOwn(value, key)) return missing;
    value = (value as Record<string, unknown>)[key];
  }
  return value ?? missing;
}

interface Index {
  /** The order of every section, by its id. */
  readonly byId: Record<string, number>;
  readonly byOrder: readonly SectionHelper[];
  /** The members of every group, by its id. */
  readonly byGroup: Record<string, readonly DekurzSectionRecord[]>;
}

const sectionsIn = (data: DekurzJSON | undefined): SectionHelper[] =>
  Object.entries(data ?? {}).flatMap(([code, list]) =>
    code === '_' ? [] : list.map((section, position) => new SectionHelper(code, section, [code, position])),
  );

/** Reads and changes a stored entry. The record that it is given is changed in place. */
export class HrHelper<T extends EntryLike = EntryLike> {
  #record: T | undefined;
  #index: Index | undefined;
  #blocks: VdBlock[] | undefined;

  constructor(record?: T) {
    this.#record = record;
  }

  useData(record: T): this {
    this.#record = record;
    this.#release();
    return this;
  }

  #release(): void {
    this.#index = undefined;
    this.#blocks = undefined;
  }

  /** The index is built when it is needed; `force` builds it anew after the record was changed by others. */
  buildIndex(force = false): this {
    if (force) this.#release();
    this.#index ??= this.#read();
    return this;
  }

  #read(): Index {
    const byOrder = sectionsIn(this.#record?.data).sort((one, other) => one.order - other.order);
    const records = byOrder.map((section) => section.toJson());
    const groups = [...records.filter(({ props }) => props?.group).map(({ id }) => id), ...records.map(({ props }) => props?.parent)];
    const isNamed = (id: unknown) => id !== undefined && id !== null && id !== '';
    const byGroup = new Map<string, DekurzSectionRecord[]>(groups.filter(isNamed).map((group) => [String(group), []]));
    for (const record of records) byGroup.get(String(record.props?.parent ?? ''))?.push(record);
    return {
      byOrder,
      byId: Object.fromEntries(records.map(({ id, order }) => [id, order])),
      byGroup: Object.fromEntries(byGroup),
    };
  }

  get byId(): Index['byId'] {
    return this.#indexed.byId;
  }

  get byOrder(): Index['byOrder'] {
    return this.#indexed.byOrder;
  }

  get byGroup(): Index['byGroup'] {
    return this.#indexed.byGroup;
  }

  get #indexed(): Index {
    this.#index ??= this.#read();
    return this.#index;
  }

  // --- Finding sections ---------------------------------------------------------------------------------------------

  findAfter(code: string, { order }: { readonly order: number }): SectionHelper | false {
    return this.byOrder.find((section) => section.sectionType === code && section.order > order) ?? false;
  }

  findBefore(code: string, { order }: { readonly order: number }): SectionHelper | false {
    return this.byOrder.findLast((section) => section.sectionType === code && section.order < order) ?? false;
  }

  findSection(test: (section: SectionHelper) => boolean): SectionHelper | undefined {
    return this.byOrder.find(test);
  }

  getSectionsByOrder(): readonly SectionHelper[] {
    return this.byOrder;
  }

  /** All sections of a code, or the one at a place among them. */
  getSectionsByType(code: string): SectionHelper[] | false;
  getSectionsByType(code: string, position: number): SectionHelper | false;
  getSectionsByType(code: string, position?: number): SectionHelper[] | SectionHelper | false {
    const data = this.#record?.data;
    if (!data || code === '_' || !Object.hasOwn(data, code)) return false;
    const sections = sectionsIn({ [code]: data[code] ?? [] });
    return position === undefined ? sections : (sections[position] ?? false);
  }

  getSectionsBetweenOrder(code: string, from?: number | null, to?: number | null): SectionHelper[] {
    const isBetween = ({ order }: SectionHelper) => order >= (from ?? 0) && order <= (to ?? Number.POSITIVE_INFINITY);
    return (this.getSectionsByType(code) || []).filter(isBetween);
  }

  // --- Values -------------------------------------------------------------------------------------------------------

  /** The entry's id in the database that it came from. */
  getId(): string | undefined {
    return this.#record?._id;
  }

  /** The highest id of a section; 0 in an empty entry. */
  getMaxId(): number {
    return Math.max(0, ...this.byOrder.map((section) => Number(section.toJson().id) || 0));
  }

  getMaxOrder(): number {
    return Math.max(0, this.byOrder.length - 1);
  }

  getTime(): string | undefined {
    return this.#record?.time;
  }

  getTs(): string | undefined {
    return this.#record?.ts ?? this.#record?.time;
  }

  getParamIdFromSection(field: string, key: string, section: DekurzSectionRecord): unknown {
    return section.value?.[field]?.props?.[key] ?? false;
  }

  getParamPropFromSection(field: string, name: string, section: DekurzSectionRecord): unknown {
    return section.value?.[field]?.props?.[propKey(name)] ?? false;
  }

  /** The value of a field named by section code, place and field: "vd.0.id". */
  inspect(path: string): string | false {
    const [code = '', position, field = ''] = path.split('.');
    const section = this.getSectionsByType(code, Number(position)) || undefined;
    return section?.getValueFromField(field) ?? false;
  }

  /** The codes of the entry's procedures. */
  get vvList(): string[] {
    return (this.getSectionsByType('vv') || []).flatMap((section) => {
      const code = section.toJson().value?.id?.props?.id;
      return code === undefined || code === null ? [] : [String(code)];
    });
  }

  /** What the lines of an invoice come to. */
  get totalOfRiadky(): number {
    const prices = (this.getSectionsByType('riadok') || []).map((line) => {
      const field = line.toJson().value?.spolu;
      return toNumber(field && getFieldValue(field));
    });
    return prices.reduce((sum, price) => sum + (price || 0), 0);
  }

  /** The fields' values of all sections, by section code. */
  toObject({ compact = false, usePropValue = true, idOverrules = false } = {}): Record<string, Record<string, unknown>[]> {
    return Object.fromEntries(
      Object.keys(this.#record?.data ?? {}).flatMap((code) => {
        const sections = this.getSectionsByType(code);
        return sections ? [[code, sections.map((section) => section.buildFieldValueMap(compact, usePropValue, idOverrules))]] : [];
      }),
    );
  }

  toString(): string {
    return JSON.stringify(this.toObject());
  }

  toJson(): T | undefined {
    return this.#record;
  }

  // --- Diagnoses and their procedures -------------------------------------------------------------------------------

  async parseVDBlocks(options?: VdBlockOptions): Promise<VdBlock[]> {
    if (!options && this.#blocks) return this.#blocks;
    const blocks = await buildVdBlocks((code) => this.getSectionsByType(code) || [], options ?? {});
    if (!options) this.#blocks = blocks;
    return blocks;
  }

  simplyfyVdBlocks(blocks: readonly VdBlock[], extra?: object): Record<string, unknown>[] {
    return simplifyVdBlocks(blocks, extra);
  }

  // --- Changing the entry -------------------------------------------------------------------------------------------

  /** Inserts sections at a place, else behind the last one. What stands there moves on. */
  insertSection(order: number | undefined, sections: SectionHelper | readonly SectionHelper[]): void {
    const record = this.#record;
    if (!record) return;
    const added = [sections].flat() as SectionHelper[];
    const highestId = this.getMaxId();
    const last = this.byOrder.at(-1);
    const place = order ?? (last ? last.order + 1 : 0);
    for (const section of this.byOrder) if (section.order >= place) section.toJson().order += added.length;
    record.data ??= {};
    for (const [index, section] of added.entries()) {
      const placed = Object.assign(section.toJson(), { id: highestId + 1 + index, order: place + index });
      record.data[section.sectionType] = [...(record.data[section.sectionType] ?? []), placed];
    }
    this.#release();
  }

  /** Puts another record in place of a section; without one the section goes. */
  modifySection([code, position]: SectionPath, change: (section: DekurzSectionRecord) => DekurzSectionRecord | undefined): void {
    const data = this.#record?.data;
    const section = this.getSectionsByType(code, position);
    if (!data || !section) return;
    const changed = change(section.toJson());
    data[code] = (data[code] ?? []).flatMap((each, index) => (index === position ? (changed ? [changed] : []) : [each]));
    this.#release();
  }

  /** Moves every date in the entry. */
  timeTravel(duration: DateParts): void {
    if (!this.#record) return;
    const move = (value: unknown) => {
      if (isISoDate(value)) return moveDateBy(new Date(value), duration).toISOString();
      const day = isHumanDate(value) && parseDate(value, 'D.M.YYYY');
      return day ? formatDate(moveDateBy(day, duration), 'DD.MM.YYYY') : value;
    };
    deepMap(this.#record, move, undefined, true);
    this.#release();
  }

  /** For validators and rules, which import nothing. */
  get helpers() {
    return { HrHelper, SectionHelper, parseEzId, getFieldValue, normalizePropKey, get };
  }
}

/** Carries the values of an old form of an entry into a rebuilt one, field by field of the same name. */
export function updateFieldValuesByFieldId(source: DekurzJSON, target: DekurzJSON): DekurzJSON {
  const values = Object.assign({}, ...sectionsIn(source).map((section) => section.toJson().value));
  for (const section of sectionsIn(target)) {
    const fields = section.toJson().value;
    for (const name of Object.keys(fields)) if (Object.hasOwn(values, name)) fields[name] = values[name];
  }
  return target;
}

/** Marks the chosen rows of selection tables and clears the others. */
export function markUnmark(ids: readonly (string | number)[], _unused: unknown, data: DekurzJSON): DekurzJSON {
  const chosen = new Set(ids.map(String));
  for (const section of sectionsIn(data).filter(({ sectionType }) => sectionType.startsWith('select-'))) {
    for (const [name, field] of Object.entries(section.toJson().value)) {
      if (!name.startsWith('bIdent-')) continue;
      const isMarked = chosen.has(name.slice(name.lastIndexOf('-') + 1)) && !name.endsWith('-*');
      field.value = isMarked ? 'x' : '';
      if (isMarked) field.props.propValue = 1;
      else delete field.props.propValue;
    }
  }
  return data;
}
