import { vi } from 'vitest';

// Without a browser a page keeps nothing for itself, and has kept nothing before.
if (!globalThis.indexedDB) Object.assign(globalThis, { indexedDB: { databases: async () => [] } });
vi.mock('pouchdb-browser', () => ({
  default: class {
    allDocs = async () => ({ rows: [] });
    bulkDocs = async () => [];
    get = async (id: string) => Promise.reject(new Error(`no ${id}`));
  },
}));

// Nothing is drawn without a browser, and the library of fields and buttons makes a third of what loading the client takes.
vi.mock('@mantine/core', () => ({}));
