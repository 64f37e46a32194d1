import type PouchDB from 'pouchdb-core';
import type { StoredDocument } from 'pouchdb-core';

const isStatus = (error: unknown, status: number) => (error as { status?: number }).status === status;

/**
 * Numbers that nobody gets twice. They are documents of a replicated database: clients have them in their copies,
 * but only the server counts.
 */
export class Counters {
  #db: PouchDB;
  #last: Promise<unknown> = Promise.resolve();

  constructor(db: PouchDB) {
    this.#db = db;
  }

  /** The next number; with `set` the counter goes on after that one, which is answered. */
  next(id: string, set?: number): Promise<number> {
    const result = this.#last.then(() => this.#step(id, set));
    this.#last = result.catch(() => undefined);
    return result;
  }

  async #step(id: string, set?: number): Promise<number> {
    const stored: StoredDocument = await this.#db.get(id).catch((error: unknown) => {
      if (isStatus(error, 404)) return { _id: id };
      throw error;
    });
    const value = set ?? (Number(stored.value) || 0) + 1;
    try {
      await this.#db.put({ ...stored, value });
      return value;
    } catch (error) {
      // A client's copy came in between.
      if (isStatus(error, 409)) return this.#step(id, set);
      throw error;
    }
  }
}
