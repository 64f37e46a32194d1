import type { DekurzJSON } from 'shared/entry-json';
import { TextIndex } from 'zavuvavez/text-index';

/** The practice's reusable pieces of entries: kept here, shared through the server. */
export interface Template {
  readonly _id?: string;
  readonly _rev?: string;
  readonly title?: string;
  readonly shortcut?: string;
  readonly description?: string;
  /** The shared set that it comes from; a user's own templates have none. */
  readonly source?: string;
  readonly owner?: string;
  /** User names, and roles behind "#". */
  readonly allowedUsers?: readonly string[];
  readonly allowedIdentities?: readonly string[];
  readonly hide?: boolean;
  readonly tags?: readonly string[];
  /** The expression that must hold for the open patient. */
  readonly if?: string;
  /** The type of entry that it is meant for. */
  readonly type?: string;
  /** What the entry is called that the template comes into. */
  readonly summary?: string;
  readonly data?: DekurzJSON;
  /** Content of older templates, as HTML. */
  readonly content?: string;
  readonly vars?: Readonly<Record<string, string>>;
  /** The user who wrote this version. */
  readonly changedBy?: string;
  readonly ct?: string;
  readonly mt?: string;
}

/** What templates are looked up by. */
type Keys = Pick<Template, 'title' | 'shortcut' | 'source'>;

const newIndex = () => new TextIndex({ title: 2, shortcut: 2, description: 1 });
let index = newIndex();
let keys = new Map<string, Keys>();

export function clearTemplateIndex(): void {
  index = newIndex();
  keys = new Map();
}

export const getTemplateIndex = (): Pick<TextIndex, 'search'> => index;

export function indexTemplate(id: string, { title, shortcut, description, source }: Template): void {
  index.put(id, { title, shortcut, description });
  keys.set(id, { ...(title && { title }), ...(shortcut && { shortcut }), ...(source && { source }) });
}

export function forgetTemplate(id: string): void {
  index.remove(id);
  keys.delete(id);
}

const collator = new Intl.Collator('sk', { sensitivity: 'accent' });
export const byTitle = (one: Keys, other: Keys) => collator.compare(one.title ?? '', other.title ?? '');

/** The ids of the templates whose keys pass the test. */
export const idsWhere = (test: (keys: Keys) => boolean): readonly string[] => [...keys].flatMap(([id, each]) => (test(each) ? [id] : []));

/** What the text finds, the best first; without one all by their titles. */
export function findIds(text: string): readonly string[] {
  if (text) return index.search(text);
  return [...keys].sort(([, one], [, other]) => byTitle(one, other)).map(([id]) => id);
}
