import type PouchDB from 'pouchdb-browser';
import type { StoredDocument, WriteResult } from 'pouchdb-browser';
import { newId } from 'shared/new-id';
import { deleteDocument, exchange, openRemote, openReplica } from '#libs/replica';
import { globalState } from '#libs/store';
import { selCurrentUserName, selInstallation } from '#reducers/current-user';
import { remoteAddress, replicaLogin } from '#services/replica-login';

/** A text that the user keeps for a field of a kind of section. */
export interface TextItem {
  readonly _id?: string;
  readonly _rev?: string;
  readonly section: string;
  readonly field: string;
  readonly query: string;
  /** HTML. */
  readonly text: string;
}

let db: PouchDB | undefined;

function database(): PouchDB {
  if (!db) throw new Error('the texts are not open yet');
  return db;
}

/** Opens the user's texts and exchanges them with the server, once: what is written later goes there at the next start. */
export async function initTextsRepo(): Promise<void> {
  const userName = selCurrentUserName(globalState());
  db = openReplica(`texts_repo_${selInstallation(globalState())}_${userName}`);
  const address = remoteAddress(`amb-texts-repo-${userName}`);
  if (!address) return;
  console.log('Start sync remote texts repo');
  const started = performance.now();
  try {
    await exchange(db, openRemote(address, replicaLogin()), {});
    console.log(`End sync remote texts repos: ${Math.round(performance.now() - started)}ms`);
  } catch (error) {
    console.error('initTextsRepo replicate', error);
  }
}

async function getItems(section: string, field: string): Promise<readonly TextItem[]> {
  try {
    const { rows } = await database().allDocs({ include_docs: true });
    const items = rows.flatMap(({ doc }) => (doc ? [doc as StoredDocument & TextItem] : []));
    return items.filter((item) => item.section === section && item.field === field);
  } catch (error) {
    console.error('the texts can not be read', error);
    return [];
  }
}

const setItem = async (item: TextItem): Promise<WriteResult> => database().put({ ...item, _id: item._id ?? newId() });

async function removeItem(item: TextItem | string): Promise<WriteResult | undefined> {
  const id = typeof item === 'string' ? item : (item._id ?? '');
  const result = await deleteDocument(database(), id);
  if (!result) console.error(`there is no text ${id}`);
  return result;
}

export const textsRepo = { getItems, setItem, removeItem };
