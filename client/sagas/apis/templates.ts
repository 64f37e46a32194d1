import type { StoredDocument, WriteResult } from 'pouchdb-browser';
import type { SearchQuery } from 'shared/cleverData';
import { escapeHtml } from 'shared/escape-html';
import { newId } from 'shared/new-id';
import type { SearchItem, SearchResult } from 'shared/search-result';
import { evaluate, getCurrentPatientContext } from '#libs/expressions';
import { eventAggregator } from '#libs/page-events';
import { deleteDocument, isDesign } from '#libs/replica';
import { globalState } from '#libs/store';
import { TemplateParser } from '#libs/template-parser';
import { selCurrentUser } from '#reducers/current-user';
import { selSearchContext } from '#reducers/search';
import { byTitle, findIds, forgetTemplate, idsWhere, indexTemplate, type Template } from '#sagas/apis/template-index';
import {
  besides,
  failed,
  isRemoteSyncCompleted,
  notify,
  readStored,
  succeeded,
  tellOfOther,
  templateDatabase,
  templatesRead,
  templatesVersion,
} from '#sagas/apis/template-replica';

export interface TemplateRow {
  readonly id: string;
  readonly doc: Template & StoredDocument;
}

/** Joins the members of lists where they are edited as one text. */
export const VAR_TAG_SEPARATOR = '|';

const MOST_FOUND = 60;
const NOT_YET = 'Počkajte kým sa vzory synchronizujú';

/** All templates, or those with the ids, in their order. */
async function listTemplateRows(ids?: readonly string[]): Promise<readonly TemplateRow[]> {
  const { rows } = await (await templateDatabase()).allDocs({ include_docs: true, ...(ids && { keys: ids }) });
  return rows.flatMap(({ id, doc }) => (doc && !isDesign(doc) ? [{ id, doc }] : []));
}

async function listWhere(test: Parameters<typeof idsWhere>[0]): Promise<readonly TemplateRow[]> {
  await templatesRead();
  return listTemplateRows(idsWhere(test));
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

/**
 * Stores a template, and answers its id and revision, or nothing when that failed. Over a version that the user has not seen nothing is
 * written. Who may not have the template any more must lose it: it goes on under another id, and the earlier one is deleted.
 */
async function put(template: Template): Promise<WriteResult | undefined> {
  const now = new Date().toISOString();
  const messageId = `template-${template._id ?? 'new'}`;
  try {
    const to = await templateDatabase();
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
    const result = await deleteDocument(await templateDatabase(), id);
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

/** The search source "vzor". Who has just started the program finds what was here before. */
async function search({ text, hints }: Pick<SearchQuery, 'text' | 'hints'>): Promise<SearchResult> {
  await templatesRead();
  const ids = findIds(text).slice(0, MOST_FOUND);
  const found = ids.length > 0 ? await listTemplateRows(ids) : [];
  const sorted = text ? found.toSorted((one, other) => byTitle(one.doc, other.doc)) : found;
  const fitting = selSearchContext(globalState()) === 'field-search' ? await filterByPatientCondition(sorted) : sorted;
  const tags = (hints.stitky?.val ?? '').split(',').flatMap((tag) => tag.trim() || []);
  const items = fitting.filter(
    ({ doc }) =>
      (!doc.hide || hints.vsetky) && (!hints.zdroj || doc.source === hints.zdroj.val) && (tags.length === 0 || hasAnyTag(doc, tags)),
  );
  return {
    sources: [{ all: found.length < MOST_FOUND, src: 'vzor' }],
    items: items.map(itemOf),
    ...(items.length === 0 && !isRemoteSyncCompleted() && { queryInfo: [NOT_YET] }),
  };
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
  getById: async (id: string): Promise<TemplateRow['doc']> => (await templateDatabase()).get(id),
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
  version: templatesVersion,
  /** The new template that the next opened template page begins with. */
  _createItem: undefined as Template | undefined,
};

const parser = new TemplateParser(templatesRepo);

/** What a template's content, as markup, gives for the open patient. */
export const parseTemplateContent: TemplateParser['parse'] = (content, template, editor) => parser.parse(content, template, editor);
