import type { SearchResult } from 'shared/search-result';
import { call, put, select } from 'typed-redux-saga';
import config from '#configs/saga';
import { sortResults } from '#configs/search-orders';
import { handleErrorFromApi } from '#libs/report-error';
import { redSetAppointmentPatientSearch } from '#reducers/appointments';
import { selCurrentIdentityCode, selCurrentUser } from '#reducers/current-user';
import {
  endCharacter,
  getEnrichableItemIds,
  redSearchEmit,
  redSearchResponse,
  redSearchSaveUi,
  type SearchItem,
  STATUS_EMITTED,
  sagaSearchEmit,
  sameQuery,
  selSearchState,
} from '#reducers/search';
import type { Action } from '#reducers/slice';
import { inspectPatients } from '#sagas/apis/md-patient';
import { searchOnMdMulti } from '#sagas/apis/md-search';
import { debounceWorkerLeading } from '#sagas/saga-helpers';
import { analyzeQuery, type EngineQuery } from '#sagas/search-engines';

type Emit = ReturnType<typeof sagaSearchEmit>;
type Answer = Omit<SearchResult, 'items'> & { readonly items: readonly SearchItem[] };

const PATIENTS = 'pacient';
const TOO_SHORT = 'Pre spustenie vyhľadavania napíšte viac znakov.';
const NOTHING_FOUND = 'Pre hľadaný výraz neboli nájdené žiadne dokumenty.';
const AFTER_SPACE = 150;
const INSPECTED = [
  'ztatuz',
  'kapitovany',
  'komuPatri',
  'nextAppo',
  'lastHr',
  'lastLab',
  'lmVisits',
  'bilancia',
  'p-telefon',
  'p-lang',
] as const;

const textOf = (query: string | readonly string[] | undefined): string => [query ?? ''].flat().at(-1) ?? '';

/** How long to wait for further letters. A finished text is searched at once. */
export function searchDelay({ payload = {} }: Emit, gaps: readonly number[]): number {
  const query = textOf(payload.query);
  if (!query.trim() || payload.rerun || query.endsWith(endCharacter)) return 0;
  if (query.endsWith(' ')) return AFTER_SPACE;
  const mean = gaps.length > 2 ? gaps.reduce((sum, gap) => sum + gap, 0) / gaps.length : 0;
  return Math.max(mean, config.debounce.sagaSearchEmit);
}

/** Asks all sources at the same time, and lays their answers one behind the other: those of this computer first. */
async function askSources(queries: readonly EngineQuery[], rawQuery: unknown, searchGlobalLimit: unknown): Promise<Answer> {
  const asked = queries.map((query) => query.fn(query));
  const texts = asked.filter((each) => typeof each === 'string');
  const special = queries[0]?.special;
  const answers = await Promise.all([
    ...asked.filter((each) => typeof each !== 'string'),
    ...(texts.length > 0 ? [searchOnMdMulti(texts, { searchGlobalLimit, rawQuery, special })] : []),
  ]);
  const items = answers.flatMap((answer) => answer.items) as unknown as readonly SearchItem[];
  const queryInfo = answers.flatMap((answer) => [...(answer.queryInfo ?? []), ...(answer.error ? [answer.error] : [])]);
  return {
    items,
    sources: answers.flatMap(({ sources }) => sources),
    queryInfo: items.length === 0 && queryInfo.length === 0 ? [NOTHING_FOUND] : queryInfo,
  };
}

/** Adds to patients what the server knows of them beside their record. Without it they are found all the same. */
async function enrichPatients(items: readonly SearchItem[], identity: string | undefined): Promise<readonly SearchItem[]> {
  const pairs = getEnrichableItemIds(items, PATIENTS);
  if (pairs.length === 0 || !identity) return items;
  try {
    const known = await inspectPatients(pairs, [identity], INSPECTED);
    return items.map((item) => {
      const code = item.payloadSlim?.ids?.code;
      return item.classId === PATIENTS ? { ...item, info: known[String(code)]?.[identity] ?? {} } : item;
    });
  } catch (error) {
    await handleErrorFromApi('enrichSearch', error);
    return items;
  }
}

/** One search. It may be stopped wherever it waits, and then stores nothing. */
export function* workSagaSearchEmit({ payload = {} }: Emit): Generator<unknown, void> {
  const { query: given, rerun: _rerun, ...ui } = payload;
  const before = yield* select(selSearchState);
  // Who only opens the search bar or moves its focus must not end a search that is under way.
  const query = given ?? (before.status === STATUS_EMITTED ? before.query : undefined);
  // What was to run on the only result of a text concerns no other text. A search of the same text still runs it.
  const isGivenUp = Boolean(before.follow) && !('follow' in ui) && query !== undefined && !sameQuery(textOf(query), before.query);
  yield* put(redSearchEmit({ ...ui, ...(query !== undefined && { query: textOf(query) }), ...(isGivenUp && { follow: false }) }));
  if (!query) {
    // An emptied field has no results; without a text the shown ones stay.
    yield* put(redSearchResponse(query === undefined ? undefined : { items: ui.results ?? [], sources: [], queryInfo: [] }));
    return;
  }
  try {
    const queries = [query].flat().flatMap(analyzeQuery);
    const valid = queries.filter((each) => each.valid !== false);
    const [first] = valid;
    if (!first) {
      yield* put(redSearchResponse({ items: ui.results ?? [], sources: [], queryInfo: TOO_SHORT }));
      return;
    }
    yield* put(redSearchSaveUi({ clear: true }));
    const [tag = ''] = first.tags;
    yield* put(redSetAppointmentPatientSearch(tag === PATIENTS ? textOf(query) : false));
    const { prefs } = yield* select(selCurrentUser);
    const answer = yield* call(askSources, valid, query, prefs?.searchGlobalLimit);
    const items = yield* call(enrichPatients, answer.items, yield* select(selCurrentIdentityCode));
    const { hore, dole } = first.special;
    const sorted = sortResults(items, tag, { hore: hore?.val, dole: dole?.val }, { mainWord: first.words[0]?.toLowerCase() ?? '' });
    yield* put(redSearchResponse({ ...answer, items: sorted }));
  } catch (error) {
    yield* put(redSearchResponse({ error }));
  }
}

/** A later search takes the place of one that waits or is under way, so no answer comes to an earlier text. */
export default function* searchSagas(): Generator<unknown, void> {
  yield* call(() =>
    debounceWorkerLeading(
      sagaSearchEmit,
      (action) => workSagaSearchEmit(action as unknown as Emit),
      undefined,
      (action: Action, gaps) => searchDelay(action as Emit, gaps),
    ),
  );
}
