import PouchDB, { type StoredDocument, type WriteResult } from 'pouchdb-browser';
import type { SearchQuery } from 'shared/cleverData';
import { newId } from 'shared/new-id';
import type { SearchItem, SearchResult } from 'shared/search-result';
import { TextIndex } from 'zavuvavez/text-index';

/** A named choice of sections that the history shows. It belongs to this computer, whoever works at it. */
export interface Mask {
  readonly _id?: string;
  readonly _rev?: string;
  readonly title?: string;
  readonly description?: string;
  readonly content?: string;
}

const db = new PouchDB('masks');
const findAll = () => db.allDocs({ include_docs: true });

/** What was saved last counts, whoever has changed the mask meanwhile. */
async function write(mask: StoredDocument): Promise<WriteResult> {
  try {
    return await db.put(mask);
  } catch {
    const { _rev, ...content } = mask;
    const stored = await db.get(mask._id).catch(() => undefined);
    return db.put({ ...content, ...(stored?._rev && { _rev: stored._rev }) });
  }
}

async function put(mask: Mask): Promise<WriteResult | undefined> {
  const id = mask._id ?? newId();
  try {
    return await write({ ...mask, _id: id });
  } catch (error) {
    console.error(`the mask "${mask.title}" was not saved`, error);
    return undefined;
  }
}

async function remove(mask: Mask | string): Promise<WriteResult | undefined> {
  const stored = typeof mask === 'string' ? await db.get(mask).catch(() => undefined) : (mask as StoredDocument);
  return stored && db.put({ ...stored, _deleted: true });
}

const itemOf = ({ _id: id, title, description, content }: Mask & StoredDocument): SearchItem => ({
  sourceId: 'maska',
  classId: 'maska',
  itemId: `maska/${id}`,
  ...(title !== undefined && { displayName: title }),
  ...(description !== undefined && { displaySubtitle: description }),
  payloadSlim: { ids: { id }, props: { content, title } },
});

/** The search source "maska". A computer has few masks, and another window may just have made one: their words are read for each search. */
async function search({ text }: Pick<SearchQuery, 'text'>): Promise<SearchResult> {
  const masks: readonly (Mask & StoredDocument)[] = (await findAll()).rows.flatMap(({ doc }) => doc ?? []);
  const index = new TextIndex({ title: 2, description: 1 });
  for (const { _id: id, title, description } of masks) index.put(id, { title, description });
  const found = text ? index.search(text).flatMap((id) => masks.find(({ _id }) => _id === id) ?? []) : masks;
  return { sources: [{ all: true, src: 'maska' }], items: found.map(itemOf) };
}

export default { findAll, getById: async (id: string): Promise<Mask> => db.get(id), put, remove, search };
