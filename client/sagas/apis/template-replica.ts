import type PouchDB from 'pouchdb-browser';
import type { StoredDocument } from 'pouchdb-browser';
import { escapeHtml } from 'shared/escape-html';
import type { UiMessage } from 'shared/md';
import { prefDefaults } from 'shared/settings-defaults';
import {
  type Exchange,
  exchange,
  exchangeLive,
  hasStatus,
  isAllSent,
  isDesign,
  isInConflict,
  type LiveExchange,
  onRenewal,
  openRemote,
  openReplica,
  renewReplica,
  revisionsOf,
  sendUnsent,
} from '#libs/replica';
import { dispatch, globalState } from '#libs/store';
import { selCurrentUser, selInstallation } from '#reducers/current-user';
import { redAddUiMessage } from '#reducers/messages';
import { clearTemplateIndex, forgetTemplate, indexTemplate, type Template } from '#sagas/apis/template-index';
import { remoteLog } from '#services/cloud';
import { remoteAddress, replicaLogin } from '#services/replica-login';

export interface Callbacks {
  /** The templates are there, and again whenever they have changed. */
  readonly onReady?: () => void;
}

export interface Options {
  /** The application has just started: databases that nobody uses any more go. */
  readonly appStart?: boolean;
  /** The database was emptied for a repair. */
  readonly fixDb?: boolean;
  /** "auto" goes on exchanging templates, "manual" doesn't begin, anything else does it once. */
  readonly dataSync?: string;
}

const BATCH = 200;
const QUIET_TIME = 1000;
const PATIENCE = 20_000;
const WEEK = 604_800;

let db: PouchDB | undefined;
let remote: PouchDB | undefined;
let live: LiveExchange | undefined;
let isCompleted = false;
let callbacks: Callbacks = {};
let stopWatching = () => {};
/** Up to where the index knows the changes of the database. */
let seen = 0;
let reading: Promise<void> = Promise.resolve();

export const notify = (message: UiMessage) => dispatch(redAddUiMessage(message));
export const failed = (id: string, text: string) => notify({ id, text, severity: 10 });
export const succeeded = (id: string, text: string) => notify({ id, text, severity: 1, autoremove: 10_000 });

/** Takes over what has changed in the database since the last time, some at a time, so that the page can go on. */
async function readChanges(from: PouchDB): Promise<void> {
  while (from === db) {
    const { results, last_seq } = await from.changes({ since: seen, limit: BATCH, include_docs: true, style: 'all_docs' });
    if (from !== db) return;
    for (const { id, deleted, doc } of results) {
      if (deleted || !doc) forgetTemplate(id);
      else if (!isDesign(doc)) indexTemplate(id, doc);
    }
    seen = last_seq;
    for (const change of results) if (isInConflict(change)) await keepOwnVersions(from, change.id);
    if (results.length < BATCH) return;
  }
}

function updateIndex(): Promise<void> {
  const from = db;
  if (from) reading = reading.then(() => readChanges(from)).catch((error) => console.error('initTemplates index', error));
  return reading;
}

/** Changes, also of other windows and computers, are taken over and told once there is a pause. */
function watch(database: PouchDB): void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const takeOver = async () => {
    await updateIndex();
    if (database === db && isCompleted) callbacks.onReady?.();
  };
  const changes = database.changes({ since: 'now', live: true });
  changes.on('change', () => {
    clearTimeout(timer);
    timer = setTimeout(takeOver, QUIET_TIME);
  });
  changes.on('error', (error) => console.error('templates are not watched any more', error));
  const stopRenewal = onRenewal(database.name, () => void reopen());
  stopWatching = () => {
    clearTimeout(timer);
    changes.cancel();
    stopRenewal();
  };
}

// --- Start and exchange with the server -----------------------------------------------------------------------------

const suffix = () => selCurrentUser(globalState()).dbInfo?.templateDbSuffix ?? '';
const STORAGE = '_pouch_';

/** Who the user is, the server knows by itself. Named here, it makes an exchange begin anew when his rights have changed. */
const exchangeOptions = (): Exchange => ({
  filter: 'filter/byTemplate',
  query_params: selCurrentUser(globalState()).templateFilter ?? {},
  batch_size: BATCH,
});

const SYNCED = 'vzoryLastSync';

function readSyncTimes(): Record<string, number> {
  try {
    return JSON.parse(localStorage.getItem(SYNCED) ?? '{}') ?? {};
  } catch (error) {
    console.error('could not retrieve template last sync data', error);
    return {};
  }
}

const seconds = () => Math.floor(Date.now() / 1000);
const noteSync = (name: string) => localStorage.setItem(SYNCED, JSON.stringify({ ...readSyncTimes(), [STORAGE + name]: seconds() }));

/**
 * Deletes the template databases of this installation that were not used for a week or belong to an earlier state of the server. The
 * one in use stays, and so does any with something that the server doesn't have.
 */
async function cleanupTemplateDbs(current: string, server: PouchDB | undefined): Promise<void> {
  if (!server) return;
  const beginning = `${STORAGE}templates_${selInstallation(globalState())}_`;
  const found = (await indexedDB.databases()).flatMap(({ name }) => (name?.startsWith(beginning) ? [name] : []));
  const times = readSyncTimes();
  const isStale = (name: string) => !name.endsWith(suffix()) || seconds() - (times[name] ?? seconds()) > WEEK;
  for (const storage of found) {
    const name = storage.slice(STORAGE.length);
    if (name === current) continue;
    times[storage] ??= seconds();
    if (!isStale(storage)) continue;
    try {
      const stale = openReplica(name);
      if (!(await isAllSent(stale, server))) {
        await stale.close();
        continue;
      }
      console.warn(`cleanupTemplateDbs deleting stale templates db ${storage}`);
      await stale.destroy();
      delete times[storage];
    } catch (error) {
      console.error('cleanupTemplateDbs delete', error);
    }
  }
  localStorage.setItem(SYNCED, JSON.stringify({ ...readSyncTimes(), ...times }));
}

function chooseMode(wanted: string | undefined): string {
  const { templateSyncMode, prefs } = selCurrentUser(globalState());
  return templateSyncMode || wanted || String(prefs?.dataSync ?? prefDefaults.dataSync);
}

/** Opens the templates of the user, and brings them and the server's to the same state. That goes on after the answer. */
export async function initTemplates(given: Callbacks, { appStart = false, fixDb = false, dataSync }: Options = {}): Promise<void> {
  callbacks = given;
  isCompleted = false;
  const name = `templates_${selInstallation(globalState())}_${selCurrentUser(globalState()).userName}${suffix()}`;
  const address = remoteAddress(`amb-templs${suffix()}`);
  remote = address ? openRemote(address, replicaLogin()) : undefined;
  if (appStart) await cleanupTemplateDbs(name, remote).catch((error) => console.error('cleanupTemplateDbs', error));
  const mode = chooseMode(dataSync);
  console.log(`initTemplates: Template sync mode ${mode}`);
  db = openReplica(name);
  clearTemplateIndex();
  seen = 0;
  const read = updateIndex();
  watch(db);
  void replicateFirst(db, read, mode, fixDb);
}

async function replicateFirst(database: PouchDB, read: Promise<void>, mode: string, fixDb: boolean): Promise<void> {
  const isSkipped = Boolean(localStorage.getItem('skipSyncVzory'));
  const ready = async () => {
    await updateIndex();
    if (database !== db) return;
    isCompleted = true;
    callbacks.onReady?.();
  };
  await read;
  // A repair has emptied the database, so then the templates are fetched in any case.
  if (!fixDb && (mode === 'manual' || isSkipped)) {
    console.warn(`initTemplates: templates are not synchronised because of ${isSkipped ? 'skipSyncVzory' : 'the mode "manual"'}`);
    return ready();
  }
  if (!remote) return;
  if (!fixDb) notify({ id: 'syncTemplatesDb', text: 'Synchronizujem vzory...' });
  const started = performance.now();
  try {
    await exchange(database, remote, exchangeOptions());
  } catch (error) {
    // What is here stays and can be used, with everything that the server doesn't have yet.
    console.error('initTemplates replicate', error);
    if (fixDb) failed('fixTemplatesDb', 'Nastala chyba pri opravovaní databázy vzorov');
    else failed('syncTemplatesDb', 'Vzory sa nepodarilo synchronizovať so serverom, používajú sa vzory uložené v tomto počítači.');
    return ready();
  }
  console.log(`initTemplates: templates synchronised in ${Math.round(performance.now() - started)} ms`);
  noteSync(database.name);
  if (fixDb) succeeded('fixTemplatesDb', 'Oprava databázy vzorov bola úspešná');
  else succeeded('syncTemplatesDb', 'Synchronizácia vzorov bola úspešná');
  await ready();
  if (mode !== 'auto' || isSkipped || database !== db) return;
  live = exchangeLive(database, remote, exchangeOptions(), (error) => console.error('initTemplates sync', error));
}

async function closeAll(): Promise<void> {
  stopWatching();
  await live?.stop();
  live = undefined;
}

/** Another window has made the database anew. */
async function reopen(): Promise<void> {
  await closeAll();
  await initTemplates(callbacks);
}

/**
 * Makes the database anew from the server's templates, once the server has all that was written here; without `fixDb` it only
 * exchanges them again.
 */
export async function fixTemplatesDb({ fixDb = true, dataSync }: Options = {}): Promise<void> {
  if (!db) return console.warn('fixTemplatesDb: local db does not exist');
  if (!isCompleted) return console.warn('fixTemplatesDb: remote sync is running');
  try {
    if (fixDb) {
      remoteLog('fixTemplatesDb', { auto: false });
      notify({ id: 'fixTemplatesDb', text: 'Opravujem databázu vzorov...' });
      if (!remote || !(await sendUnsent(db, remote, PATIENCE))) {
        failed('fixTemplatesDb', 'Nastala chyba pri opravovaní databázy vzorov');
        return;
      }
    }
    await closeAll();
    if (fixDb) await renewReplica(db);
    await initTemplates(callbacks, { fixDb, ...(dataSync && { dataSync }) });
  } catch (error) {
    console.error('fixTemplatesDb', error);
    if (fixDb) failed('fixTemplatesDb', 'Nastala chyba pri opravovaní databázy vzorov');
  }
}

const FAREWELL = 2000;

/** Who leaves the program finds his templates on the other computers. A server that is away gets them later. */
export async function sendTemplates(): Promise<void> {
  if (db && remote && isCompleted) await sendUnsent(db, remote, FAREWELL);
}

/** Exchanges templates once, where that doesn't go on by itself. */
export async function syncTemplatesWithRemoteDb(): Promise<void> {
  if (!db) return console.warn('syncWithRemoteDb: local db does not exist');
  if (!remote) return console.warn('syncWithRemoteDb: remote db does not exist');
  if (!isCompleted || live) return;
  console.log('syncWithRemoteDb: sync started');
  try {
    await exchange(db, remote, exchangeOptions());
    noteSync(db.name);
    console.log('syncWithRemoteDb: sync completed');
  } catch (error) {
    console.error('syncWithRemoteDb', error);
  }
}

export const isRemoteSyncCompleted = (): boolean => isCompleted;

const LOOKS_AGAIN = 100;

/** A page that was loaded anew shows a template before the templates are open. Later nobody waits: prints go without theirs. */
export async function templateDatabase(): Promise<PouchDB> {
  while (!db && performance.now() < PATIENCE) await new Promise((done) => setTimeout(done, LOOKS_AGAIN));
  if (!db) throw new Error('the templates are not open yet');
  return db;
}

/** The index knows what was in the database at this moment. */
export const templatesRead = (): Promise<void> => reading;

/** Another number says that the templates have changed. */
export const templatesVersion = (): number => seen;

// --- Two versions of one template ------------------------------------------------------------------------------------

export const readStored = (from: PouchDB, id: string): Promise<Template | undefined> =>
  from.get(id).catch((error: unknown) => {
    if (hasStatus(error, 404)) return undefined;
    throw error;
  });

/** A version that can't stand in the place of another one, as a template of its own. */
export const besides = ({ _id, _rev, shortcut: _shortcut, title = '', ...template }: Template): Template => ({
  ...template,
  title: `${title} (druhá verzia)`,
});

export const tellOfOther = (template: Template, kept: Template) =>
  notify({
    id: `template-version-${template._id}`,
    text: `Vzor „${escapeHtml(template.title ?? '')}“ medzitým zmenil alebo zmazal niekto iný. Vaše znenie je uložené ako „${escapeHtml(kept.title ?? '')}“.`,
    severity: 5,
  });

/**
 * Changes of two computers at the same moment leave a template in two versions, and everybody sees only one of them. Whoever wrote
 * the other one keeps it as a template of its own. On all his computers it gets the same id.
 */
async function keepOwnVersions(from: PouchDB, id: string): Promise<void> {
  const shown = await readStored(from, id);
  const { userName } = selCurrentUser(globalState());
  for (const lost of (await revisionsOf(from, id)) as readonly (Template & StoredDocument)[]) {
    if (lost._deleted || lost._rev === shown?._rev || lost.changedBy !== userName) continue;
    const kept = besides(lost);
    try {
      await from.put({ ...kept, _id: `${id}-${lost._rev}` });
      tellOfOther(lost, kept);
    } catch (error) {
      if (!hasStatus(error, 409)) throw error;
    }
    await from.put({ _id: id, ...(lost._rev && { _rev: lost._rev }), _deleted: true });
  }
}
