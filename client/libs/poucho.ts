import PouchDB, { type AllDocs, type StoredDocument, type WriteResult } from 'pouchdb-browser';

export type { StoredDocument } from 'pouchdb-browser';

/** A small collection of documents that this page keeps for itself, such as the print settings. */
export class Poucho {
  readonly name: string;
  #db: PouchDB;

  constructor(name: string) {
    this.name = name;
    this.#db = new PouchDB(name);
  }

  allDocs(): Promise<AllDocs> {
    return this.#db.allDocs({ include_docs: true });
  }

  /** The document, or nothing when there is none or it can't be read. */
  getDoc(id: string): Promise<StoredDocument | undefined> {
    return this.#db.get(id).catch(() => undefined);
  }

  /** Writes the document anew, whatever stood under the id before. */
  async putDoc(id: string, data: Readonly<Record<string, unknown>>): Promise<WriteResult> {
    const stored = await this.getDoc(id);
    return this.#db.put({ _id: id, ...(stored?._rev && { _rev: stored._rev }), ...data });
  }

  async deleteDoc(id: string): Promise<void> {
    try {
      await this.#db.put({ ...(await this.#db.get(id)), _deleted: true });
    } catch (error) {
      console.error(`the document ${id} of ${this.name} was not deleted`, error);
    }
  }

  /** The documents whose ids begin with the text. */
  async find(prefix: string): Promise<readonly StoredDocument[]> {
    const { rows } = await this.allDocs();
    return rows.flatMap(({ id, doc }) => (doc && id.startsWith(prefix) ? [doc] : []));
  }

  /** Moves each document to its new id, over the one that stands there. One that can't be moved stays, and the rest go on. */
  async renameDoc(documents: readonly StoredDocument[], newIdOf: (document: StoredDocument) => string): Promise<void> {
    for (const document of documents) {
      const id = newIdOf(document);
      if (id === document._id) continue;
      const { _id, _rev, ...data } = document;
      try {
        await this.putDoc(id, data);
        await this.deleteDoc(_id);
      } catch (error) {
        console.error(`the document ${_id} of ${this.name} was not moved`, error);
      }
    }
  }

  bulkDocs(documents: readonly StoredDocument[], options?: { readonly new_edits?: boolean }): Promise<readonly WriteResult[]> {
    return this.#db.bulkDocs(documents, options);
  }

  async destroy(): Promise<void> {
    await this.#db.destroy();
  }

  /** Empties the collection, which can be used on. */
  async truncate(): Promise<void> {
    await this.#db.destroy();
    this.#db = new PouchDB(this.name);
  }
}
