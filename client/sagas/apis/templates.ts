import type PouchDB from 'pouchdb-browser';
import type { StoredDocument, WriteResult } from 'pouchdb-browser';
import type { SearchQuery } from 'shared/cleverData';
import type { DekurzJSON } from 'shared/entry-json';
import { escapeHtml } from 'shared/escape-html';
import type { UiMessage } from 'shared/md';
import { newId } from 'shared/new-id';
import type { SearchItem, SearchResult } from 'shared/search-result';
import { prefDefaults } from 'shared/settings-defaults';
import { TextIndex } from 'zavuvavez/text-index';
import { evaluate, getCurrentPatientContext } from '#libs/expressions';
import { eventAggregator } from '#libs/page-events';
import {
  deleteDocument,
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
import { TemplateParser } from '#libs/template-parser';
import { selCurrentUser, selInstallation } from '#reducers/current-user';
import { redAddUiMessage } from '#reducers/messages';
import { selSearchContext } from '#reducers/search';
import { remoteLog } from '#services/cloud';
import { remoteAddress, replicaLogin } from '#services/replica-login';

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

export interface TemplateRow {
  readonly id: string;
  readonly doc: Template & StoredDocument;
}

/** Joins the members of lists where they are edited as one text. */
export const VAR_TAG_SEPARATOR = '|';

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
const MOST_FOUND = 60;
const PATIENCE = 20_000;
const WEEK = 604_800;

let db: PouchDB | undefined;
let remote: PouchDB | undefined;
let live: LiveExchange | undefined;
let isCompleted = false;
let callbacks: Callbacks = {};
let stopWatching = () => {};

const notify = (message: UiMessage) => dispatch(redAddUiMessage(message));
const failed = (id: string, text: string) => notify({ id, text, severity: 10 });
const succeeded = (id: string, text: string) => notify({ id, text, severity: 1, autoremove: 10_000 });

// --- Index ----------------------------------------------------------------------------------------------------------

/** What templates are looked up by. */
type Keys = Pick<Template, 'title' | 'shortcut' | 'source'>;

const newIndex = () => new TextIndex({ title: 2, shortcut: 2, description: 1 });
let index = newIndex();
let keys = new Map<string, Keys>();
let seen = 0;
let reading: Promise<void> = Promise.resolve();

export const getTemplateIndex = (): Pick<TextIndex, 'search'> => index;

function indexTemplate(id: string, { title, shortcut, description, source }: Template): void {
  index.put(id, { title, shortcut, description });
  keys.set(id, { ...(title && { title }), ...(shortcut && { shortcut }), ...(source && { source }) });
}

function forgetTemplate(id: string): void {
  index.remove(id);
  keys.delete(id);
}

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
  index = newIndex();
  keys = new Map();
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

// --- Reading and writing --------------------------------------------------------------------------------------------

const LOOKS_AGAIN = 100;

/** A page that was loaded anew shows a template before the templates are open. Later nobody waits: prints go without theirs. */
async function database(): Promise<PouchDB> {
  while (!db && performance.now() < PATIENCE) await new Promise((done) => setTimeout(done, LOOKS_AGAIN));
  if (!db) throw new Error('the templates are not open yet');
  return db;
}

/** All templates, or those with the ids, in their order. */
async function listTemplateRows(ids?: readonly string[]): Promise<readonly TemplateRow[]> {
  const { rows } = await (await database()).allDocs({ include_docs: true, ...(ids && { keys: ids }) });
  return rows.flatMap(({ id, doc }) => (doc && !isDesign(doc) ? [{ id, doc }] : []));
}

async function listWhere(test: (keys: Keys) => boolean): Promise<readonly TemplateRow[]> {
  await reading;
  return listTemplateRows([...keys].flatMap(([id, each]) => (test(each) ? [id] : [])));
}

/** The templates whose condition the open patient meets; one that can't be evaluated is not met. */
async function filterByPatientCondition(rows: readonly TemplateRow[]): Promise<readonly TemplateRow[]> {
  const context = getCurrentPatientContext();
  if (!context) return rows;
  const fitting: TemplateRow[] = [];
  for (const row of rows) {
    const { if: condition, title } = row.doc;
    try {
      if (!condition || (await evaluate(condition, context))) fitting.push(row);
    } catch (error) {
      console.error(`the condition of the template "${title}" can not be evaluated`, error);
    }
  }
  return fitting;
}

const hasAnyTag = ({ tags }: Template, wanted: readonly string[]) => wanted.some((tag) => tags?.includes(tag));
const collator = new Intl.Collator('sk', { sensitivity: 'accent' });
const byTitle = (one: Keys, other: Keys) => collator.compare(one.title ?? '', other.title ?? '');

async function findAll(filterIf = false, showHidden = false, tags: string | readonly string[] = []): Promise<readonly TemplateRow[]> {
  const wanted = [tags].flat().filter(Boolean);
  const rows = (await listTemplateRows()).filter(({ doc }) => (showHidden || !doc.hide) && (wanted.length === 0 || hasAnyTag(doc, wanted)));
  return filterIf ? filterByPatientCondition(rows) : rows;
}

/** The user's own templates come first. */
async function getByTitle(title: string, source: string | boolean = false): Promise<readonly TemplateRow[]> {
  const isWanted = (of = '') => source === false || of === (source === true ? '' : source);
  const rows = await listWhere((each) => each.title === title && isWanted(each.source));
  return rows.toSorted((one, other) => Number(Boolean(one.doc.source)) - Number(Boolean(other.doc.source)));
}

const readStored = (from: PouchDB, id: string): Promise<Template | undefined> =>
  from.get(id).catch((error: unknown) => {
    if (hasStatus(error, 404)) return undefined;
    throw error;
  });

/** Whom a template is for; nobody is named where it is for everybody. */
const audienceOf = ({ allowedUsers = [], allowedIdentities = [] }: Template) => [
  ...allowedUsers,
  ...allowedIdentities.map((identity) => `identity ${identity}`),
];

/** Whether somebody who has the template shall not have it any more. */
function isNarrower(template: Template, stored: Template): boolean {
  const [named, before] = [audienceOf(template), audienceOf(stored)];
  return named.length > 0 && (before.length === 0 || before.some((each) => !named.includes(each)));
}

/** A version that can't stand in the place of another one, as a template of its own. */
const besides = ({ _id, _rev, shortcut: _shortcut, title = '', ...template }: Template): Template => ({
  ...template,
  title: `${title} (druhá verzia)`,
});

const tellOfOther = (template: Template, kept: Template) =>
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

/**
 * Stores a template, and answers its id and revision, or nothing when that failed. Over a version that the user has not seen nothing is
 * written. Who may not have the template any more must lose it: it goes on under another id, and the earlier one is deleted.
 */
async function put(template: Template): Promise<WriteResult | undefined> {
  const now = new Date().toISOString();
  const messageId = `template-${template._id ?? 'new'}`;
  try {
    const to = await database();
    const stored = template._id && template._rev ? await readStored(to, template._id) : undefined;
    const isOutdated = Boolean(template._rev) && stored?._rev !== template._rev;
    const moves = Boolean(stored) && !isOutdated && isNarrower(template, stored as Template);
    const { _rev, ...unbound } = isOutdated ? besides(template) : template;
    const isOwn = template._id && !isOutdated && !moves;
    const document = {
      ...unbound,
      ...(isOwn ? { _id: template._id as string, ...(_rev && { _rev }) } : { _id: newId() }),
      ct: template.ct ?? stored?.ct ?? now,
      mt: now,
      changedBy: selCurrentUser(globalState()).userName,
    };
    const result = await to.put(document);
    indexTemplate(document._id, document);
    if (isOutdated) tellOfOther(template, document);
    if (moves && template._id) {
      await deleteDocument(to, template._id);
      forgetTemplate(template._id);
    }
    notify({ id: messageId, text: true });
    return result;
  } catch (error) {
    console.error(`the template "${template.title}" was not saved`, error);
    failed(messageId, `Vzor „${escapeHtml(template.title ?? '')}“ sa nepodarilo uložiť.`);
    return undefined;
  }
}

/** Answers nothing when the template is still there. */
async function remove(template: Template | string): Promise<WriteResult | undefined> {
  const id = typeof template === 'string' ? template : (template._id ?? '');
  try {
    const result = await deleteDocument(await database(), id);
    forgetTemplate(id);
    eventAggregator.publish('TEMPLATE_DELETED', { id });
    return result ?? { ok: true, id };
  } catch (error) {
    console.error(`the template ${id} was not deleted`, error);
    failed(`template-${id}`, 'Vzor sa nepodarilo zmazať.');
    return undefined;
  }
}

async function removeAll(): Promise<void> {
  for (const { id } of await listTemplateRows()) await remove(id);
}

const itemOf = ({ id, doc: { title, shortcut, description, source } }: TemplateRow): SearchItem => ({
  sourceId: 'vzor',
  classId: 'vzor',
  itemId: `vzor/${id}`,
  ...(title !== undefined && { displayName: title }),
  displayCode1: shortcut ?? '',
  ...(description !== undefined && { displaySubtitle: description }),
  displayProps: {},
  payloadSlim: { ids: { id }, props: { source } },
});

function findIds(text: string): readonly string[] {
  if (text) return index.search(text);
  return [...keys].sort(([, one], [, other]) => byTitle(one, other)).map(([id]) => id);
}

/** The search source "vzor". */
async function search({ text, hints }: Pick<SearchQuery, 'text' | 'hints'>): Promise<SearchResult> {
  const ids = isCompleted ? findIds(text).slice(0, MOST_FOUND) : [];
  const found = ids.length > 0 ? await listTemplateRows(ids) : [];
  const sorted = text ? found.toSorted((one, other) => byTitle(one.doc, other.doc)) : found;
  const fitting = selSearchContext(globalState()) === 'field-search' ? await filterByPatientCondition(sorted) : sorted;
  const tags = (hints.stitky?.val ?? '').split(',').flatMap((tag) => tag.trim() || []);
  const items = fitting.filter(
    ({ doc }) =>
      (!doc.hide || hints.vsetky) && (!hints.zdroj || doc.source === hints.zdroj.val) && (tags.length === 0 || hasAnyTag(doc, tags)),
  );
  return { sources: [{ all: found.length < MOST_FOUND, src: 'vzor' }], items: items.map(itemOf) };
}

/** Of the user's own templates with the same title and content one stays for each shortcut; those without go before them. */
export async function dedupTemplates(): Promise<void> {
  const id = 'dedupTemplates';
  notify({ id, text: 'Vymazanie duplicitných vzorov...' });
  try {
    const own = (await listTemplateRows()).filter(({ doc }) => !doc.source);
    const shortcutsOf = new Map<string, Set<string>>();
    const keyOf = ({ doc }: TemplateRow) => JSON.stringify([doc.title, doc.data ?? doc.content]);
    for (const row of own) if (row.doc.shortcut) shortcutsOf.set(keyOf(row), new Set(['']));
    const doubled = own.filter((row) => {
      const key = keyOf(row);
      const { shortcut = '' } = row.doc;
      const taken = shortcutsOf.get(key) ?? new Set();
      shortcutsOf.set(key, taken);
      return taken.has(shortcut) || !taken.add(shortcut);
    });
    for (const row of doubled) await remove(row.id);
    succeeded(id, `Vymazanie duplicitných vzorov úspešne (${doubled.length} z ${own.length})`);
  } catch (error) {
    console.error(id, error);
    failed(id, 'Chyba pri vymazaní vzorov');
  }
}

export const templatesRepo = {
  findAll,
  getById: async (id: string): Promise<TemplateRow['doc']> => (await database()).get(id),
  getByIds: async (ids: readonly string[]) => ({ rows: await listTemplateRows(ids) }),
  getBySource: (source: string) => listWhere((each) => each.source === source),
  getByShortcut: (shortcut: string) => listWhere((each) => each.shortcut === shortcut),
  getByTitle,
  importVzory: (templates: readonly Template[]) => Promise.all(templates.map(put)),
  put,
  remove,
  removeAll,
  search,
  isRemoteSyncCompleted,
  /** Another number says that the templates have changed. */
  version: (): number => seen,
  /** The new template that the next opened template page begins with. */
  _createItem: undefined as Template | undefined,
};

const parser = new TemplateParser(templatesRepo);

/** What a template's content, as markup, gives for the open patient. */
export const parseTemplateContent: TemplateParser['parse'] = (content, template, editor) => parser.parse(content, template, editor);
