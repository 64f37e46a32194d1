import { parseSearchQuery } from 'shared/cleverData';
import type { SearchResult } from 'shared/search-result';
import { call, delay, put, select, takeLatest } from 'typed-redux-saga';
import config from '#configs/saga';
import { endCharacter, redSearchEmit, redSearchProcessed, redSearchResponse, sagaSearchEmit, selSearchState } from '#reducers/search';
import { searchOnMdMulti } from '#sagas/apis/md-search';
import { runSafely } from '#sagas/saga-helpers';

const PATIENTS = 'pacient';
/** Tags whose lists have another name on the server. */
const lists: Readonly<Record<string, string>> = { mesto: 'psc', lab: 'labvys' };
const nothing: SearchResult = { items: [], sources: [] };

/**
 * What the server is asked. Among patients a number is the beginning of a birth number or code, or the year of birth: "nov 54" and
 * "nov 1954" find the same.
 */
export function serverQuery(query: string): string | undefined {
  const { tags, words, hints, text } = parseSearchQuery(query.replaceAll(endCharacter, ' '), [PATIENTS]);
  if (words.length === 0 && Object.keys(hints).length === 0 && tags[0] === PATIENTS) return undefined;
  const sources = tags.map((tag) => `@${lists[tag] ?? tag}`).join(' ');
  if (tags[0] !== PATIENTS) return `${sources} ${text}`.trim();
  const code = words.find((word) => /^\d[\d/]+$/.test(word));
  const beginning = code && /^(19|20)\d\d$/.test(code) ? code.slice(2) : code?.replace('/', '');
  const others = text.split(' ').filter((word) => word !== code);
  return [sources, ...others, beginning && `kod="${beginning}*"`].filter(Boolean).join(' ');
}

/** Searches what was typed or asked for. A later search takes the place of one under way, so no answer comes to an earlier text. */
function* workSearchEmit({ payload = {} }: ReturnType<typeof sagaSearchEmit>): Generator<unknown, void> {
  const { query: given, rerun, ...ui } = payload;
  const query = given === undefined ? (yield* select(selSearchState)).query : [given].flat().join(' ');
  yield* put(redSearchEmit({ ...ui, ...(given !== undefined && { query }) }));
  const { words } = parseSearchQuery(query);
  const offersPicks = words.length === 0 && (ui.results?.length ?? 0) > 0;
  if (!offersPicks) {
    const asked = serverQuery(query);
    if (asked && !query.endsWith(endCharacter)) yield* delay(config.debounce.sagaSearchEmit);
    const answer = asked ? yield* call(searchOnMdMulti, [asked]) : nothing;
    yield* put(redSearchResponse(answer as unknown as Parameters<typeof redSearchResponse>[0]));
  }
  yield* put(redSearchProcessed());
}

export default function* searchSagas(): Generator<unknown, void> {
  // What runs prints and actions by their name needs a search that knows them.
  const isAsked = (action: { readonly type: string }) => sagaSearchEmit.match(action) && !action.payload?.follow;
  yield* takeLatest(isAsked, (action: ReturnType<typeof sagaSearchEmit>) => runSafely(action.type, () => workSearchEmit(action)));
}
