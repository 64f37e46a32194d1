import MiniSearch from 'minisearch';
import { foldText } from './search-text.ts';

// The catalogue of a laboratory: what can be ordered, in which groups, and how it is asked. The laboratory page has it in its worker,
// the data server for pages without one; both answer the same questions.

export const TAG_TYPES = { my: '_', form: 'f', common: 'c', group: 'g', test: 't' } as const;
export type TagType = (typeof TAG_TYPES)[keyof typeof TAG_TYPES];

/** What an own template holds: the keys of its items, with what they were called when it was saved. */
export type TemplateItems = Readonly<Record<string, { readonly label: string }>>;

export interface LabItem {
  readonly id: string;
  /** The laboratory's own key. */
  readonly i: string;
  /** A test has none. */
  readonly type?: TagType;
  readonly label: string;
  readonly nclp?: string;
  /** The groups that hold a test, the main one first. */
  readonly parents?: readonly string[];
  /** Members of a group, common set or form; what an own template holds. */
  readonly ids?: readonly string[] | TemplateItems;
  readonly clinical?: readonly (string | number)[];
  readonly material?: string | number;
  readonly url?: string;
  /** HTML. */
  readonly desc?: string;
  /** HTML: a warning. */
  readonly note?: string;
  readonly superLabel?: string;
  readonly superOrder?: number;
  readonly layout?: boolean;
  /** Known, but not offered. */
  readonly x?: boolean;
  readonly code?: string;
  readonly search?: string;
}

export interface MaterialInfo {
  readonly nclp: string;
  readonly label: string;
}

export interface ClinicalInfo extends MaterialInfo {
  /** The unit. */
  readonly mu: string;
}

export interface LabCatalogueIndex {
  readonly data: Readonly<Record<string, LabItem>>;
  readonly materials: Readonly<Record<string, MaterialInfo>>;
  readonly infos: Readonly<Record<string, ClinicalInfo>>;
}

export interface OwnTemplate extends LabItem {
  readonly ids: TemplateItems;
}

export const typeOf = ({ type }: Pick<LabItem, 'type'>): TagType => type ?? TAG_TYPES.test;

/** Groups of one key differ by their names. */
export const templateKeyOf = (item: LabItem): string =>
  [typeOf(item), item.i, ...(item.type === TAG_TYPES.group ? [item.label] : [])].join('|');

/** Where the catalogue is asked, on whatever server. */
export const LAB_SERVICE = '/vesk-open-lab';

interface Question {
  readonly path: string;
  readonly method: string;
  readonly query: { get(name: string): string | null };
}

export class LabCatalogue {
  readonly #materials: LabCatalogueIndex['materials'];
  readonly #infos: LabCatalogueIndex['infos'];
  readonly #items: Record<string, LabItem>;
  readonly #texts = new MiniSearch<LabItem>({
    fields: ['code', 'search', 'nclp'],
    storeFields: [],
    processTerm: foldText,
    searchOptions: { prefix: true },
  });

  constructor({ data, materials, infos }: LabCatalogueIndex) {
    this.#materials = materials;
    this.#infos = infos;
    this.#items = Object.assign(Object.create(null), data);
    this.#texts.addAll(Object.values(data).filter(({ x }) => !x));
  }

  /** Puts an own template in, in place of the one before; without one, takes it out. */
  setTemplate(id: string, template?: OwnTemplate): void {
    const before = this.#items[id];
    if (before) {
      this.#texts.remove(before);
      delete this.#items[id];
    }
    if (!template) return;
    this.#texts.add(template);
    this.#items[template.id] = template;
  }

  /** What answers a question, given its body. Nothing when it isn't one of these: others may know. */
  answerTo({ path, method, query }: Question): ((body?: unknown) => unknown) | undefined {
    const isPost = method === 'POST';
    /** A list comes as a body, or in the address. */
    const ofList = (name: string, answer: (list: readonly string[]) => unknown) => {
      if (isPost) return (body: unknown) => answer(Array.isArray(body) ? body.map(String) : []);
      const list = query.get(name);
      return list ? () => answer(list.split(',')) : undefined;
    };
    const is = (name: string) => path.startsWith(`${LAB_SERVICE}/${name}`);
    const kinds = query.get('f')?.split(',');
    if (is('search')) {
      const text = query.get('q');
      return text ? () => this.#search(text, kinds) : undefined;
    }
    if (is('data')) return ofList('ids', (ids) => ids.map((id) => this.#items[id] ?? null));
    if (is('by-codes')) return ofList('codes', (codes) => this.#all().filter(({ nclp }) => nclp && codes.includes(nclp)));
    if (is('by-template')) return isPost ? (body) => this.#byTemplate(body) : undefined;
    if (is('material')) return () => this.#materials;
    if (is('clinical')) return () => this.#infos;
    if (is('by-filters')) return kinds && (() => this.#all().filter((item) => !item.x && kinds.includes(typeOf(item))));
    return undefined;
  }

  #all(): readonly LabItem[] {
    return Object.values(this.#items);
  }

  #search(text: string, kinds: readonly string[] | undefined): readonly (readonly [number, LabItem])[] {
    return this.#texts.search(text).flatMap(({ id, score }) => {
      const item = this.#items[id];
      return item && (!kinds || kinds.includes(typeOf(item))) ? [[score, item] as const] : [];
    });
  }

  #byTemplate(body: unknown): { readonly tags: readonly LabItem[]; readonly lost?: TemplateItems } {
    if (!body || typeof body !== 'object' || Array.isArray(body)) return { tags: [] }; // a template of an older kind
    const lost = { ...(body as TemplateItems) };
    const tags = this.#all().filter((item) => {
      const key = templateKeyOf(item);
      return Object.hasOwn(lost, key) && delete lost[key];
    });
    return { tags, lost };
  }
}
