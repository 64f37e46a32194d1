// The part of the page's document database that the client uses; the package has no types of its own.

declare module 'pouchdb-browser' {
  export interface StoredDocument {
    readonly _id: string;
    readonly _rev?: string;
    readonly _deleted?: boolean;
    readonly [member: string]: unknown;
  }

  export interface AllDocs {
    readonly rows: readonly { readonly id: string; readonly doc?: StoredDocument }[];
  }

  export interface WriteResult {
    readonly ok?: boolean;
    readonly id?: string;
    readonly rev?: string;
    readonly error?: boolean;
    readonly name?: string;
  }

  export default class PouchDB {
    constructor(name: string);
    allDocs(options: { readonly include_docs: true }): Promise<AllDocs>;
    get(id: string): Promise<StoredDocument>;
    put(document: StoredDocument): Promise<WriteResult>;
    bulkDocs(documents: readonly StoredDocument[], options?: { readonly new_edits?: boolean }): Promise<readonly WriteResult[]>;
    destroy(): Promise<unknown>;
  }
}
