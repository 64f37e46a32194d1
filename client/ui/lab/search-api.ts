import {
  type ClinicalInfo,
  LAB_SERVICE,
  type LabItem,
  type MaterialInfo,
  type OwnTemplate,
  TAG_TYPES,
  type TemplateItems,
  templateKeyOf,
  typeOf,
} from 'shared/lab-catalogue';
import { foldText } from 'shared/search-text';

/** A kind of items that the search can leave out. */
export interface LabFilter {
  readonly name: string;
  readonly label: string;
  readonly mask: number;
  readonly value: boolean;
}

const OWN: LabFilter = { name: TAG_TYPES.my, label: 'Vlastné', mask: 16, value: true };
const FILTERS: readonly LabFilter[] = [
  { name: TAG_TYPES.form, label: 'Formuláre', mask: 8, value: true },
  { name: TAG_TYPES.group, label: 'Skupiny', mask: 2, value: true },
  { name: TAG_TYPES.test, label: 'Vyšetrenia', mask: 1, value: true },
];

const TEMPLATES = 'veskTemplates';
type Templates = Readonly<Record<string, OwnTemplate>>;

/** A doctor's template may have the name of anything: its id can't be that of an item of the catalogue. */
const templateId = (name: string): string => `${TAG_TYPES.my}|${name}`;

function labelIn(template: LabItem): string {
  if (template.type === TAG_TYPES.group) return `${template.superLabel ?? ''} / ${template.label}`;
  return typeOf(template) === TAG_TYPES.test ? `${template.nclp ?? ''} - ${template.label}` : template.label;
}

/** The worker that answers in place of the network, once it runs. */
export const isLabWorker = (worker: ServiceWorker | null | undefined): boolean =>
  new URL(worker?.scriptURL ?? location.href).pathname.endsWith('/sw.js');

/** Tells the page's worker something; without one the network is asked anyway. */
export function tellWorker(message: unknown): void {
  const worker = navigator.serviceWorker?.controller;
  if (worker) worker.postMessage(message);
  else console.warn('no worker answers for this page');
}

/** All that the page asks of the catalogue. The worker answers, or the service on the network. */
export class SearchApi {
  readonly #base = new URL(LAB_SERVICE, location.href).href;
  #material: Readonly<Record<string, MaterialInfo>> | undefined;
  #clinical: Readonly<Record<string, ClinicalInfo>> | undefined;

  async #ask<T>(question: string, body?: unknown): Promise<T> {
    const post = { method: 'POST', cache: 'no-store', headers: { 'Content-Type': 'application/json' } } as const;
    const answer = await fetch(`${this.#base}/${question}`, body === undefined ? {} : { ...post, body: JSON.stringify(body) });
    if (!answer.ok) throw new Error(`the catalogue of the laboratory answers ${answer.status}`);
    return answer.json();
  }

  search(text: string, kinds: readonly string[] = []): Promise<readonly (readonly [number, LabItem])[]> {
    const query = new URLSearchParams({ ...(text && { q: foldText(text) }), ...(kinds.length > 0 && { f: kinds.join(',') }) });
    return this.#ask(`search?${query}`);
  }

  /** The items with these ids, in their order. Those that the catalogue doesn't know are left out. */
  async data(ids: readonly string[]): Promise<readonly LabItem[]> {
    if (ids.length === 0) return [];
    const items = await this.#ask<readonly (LabItem | null)[]>('data', ids);
    return items.filter((item) => item !== null);
  }

  byCodes(codes: readonly string[]): Promise<readonly LabItem[]> {
    return this.#ask('by-codes', codes);
  }

  byFilters(kinds: readonly string[]): Promise<readonly LabItem[]> {
    return this.#ask(`by-filters?${new URLSearchParams({ f: kinds.join(',') })}`);
  }

  dataTemplate(ids: TemplateItems): Promise<{ readonly tags: readonly LabItem[]; readonly lost?: TemplateItems }> {
    return this.#ask('by-template', ids);
  }

  async material(): Promise<Readonly<Record<string, MaterialInfo>>> {
    this.#material ??= await this.#ask('material');
    return this.#material as Readonly<Record<string, MaterialInfo>>;
  }

  async clinical(): Promise<Readonly<Record<string, ClinicalInfo>>> {
    this.#clinical ??= await this.#ask('clinical');
    return this.#clinical as Readonly<Record<string, ClinicalInfo>>;
  }

  /** Own templates are found by the worker alone. */
  async filters(): Promise<readonly LabFilter[]> {
    const registrations = (await navigator.serviceWorker?.getRegistrations().catch(() => [])) ?? [];
    return registrations.some(({ active }) => active && isLabWorker(active)) ? [OWN, ...FILTERS] : FILTERS;
  }

  // --- Own templates

  getUserTemplates(): Templates {
    try {
      return JSON.parse(localStorage.getItem(TEMPLATES) ?? '{}');
    } catch (error) {
      console.error('the own templates can not be read', error);
      return {};
    }
  }

  /** Saves a selection under a name, in place of what had it. */
  saveTemplate(name: string, items: readonly LabItem[]): void {
    const id = templateId(name);
    const ids = Object.fromEntries(
      items.filter(({ type }) => type !== TAG_TYPES.my).map((item) => [templateKeyOf(item), { label: labelIn(item) }]),
    );
    this.#storeTemplate(name, { id, i: id, type: TAG_TYPES.my, label: name, search: name, ids });
  }

  removeTemplate(name: string): void {
    this.#storeTemplate(name, undefined);
  }

  #storeTemplate(name: string, template: OwnTemplate | undefined): void {
    const templates = new Map(Object.entries(this.getUserTemplates()));
    if (template) templates.set(name, template);
    else templates.delete(name);
    localStorage.setItem(TEMPLATES, JSON.stringify(Object.fromEntries(templates)));
    tellWorker({ msg: 'templates', templates: { id: templateId(name), template } });
  }

  /** The worker forgets them with each new index. */
  initUserTemplates(): void {
    const templates = Object.values(this.getUserTemplates()).map((template) => ({ id: template.id, template }));
    if (templates.length > 0) tellWorker({ msg: 'templates', templates });
  }
}
