import { isAnswered } from '#libs/answered-actions';
import { createCbDispatchSearch, createCbNavigateTo } from '#libs/callback-repo';
import { openUrl } from '#libs/open-url';
import { loadPart } from '#libs/report-error';
import { forgetField } from '#libs/search-end';
import { openPracticeReport } from '#sagas/apis/md-report';
import { executeWithOutSetup, executeWithSetup, reportPrintFailure } from '#sagas/apis/prints/execute';

/** Prints a form for an entry, whoever is open. What can't be printed for it isn't. */
async function print(src: string, hrId: string, asksFirst: boolean): Promise<void> {
  const { actionMap } = await import('#configs/searchBarConfig');
  const { printsApi } = await import('#sagas/apis/prints/index');
  try {
    const { items } = await printsApi.search({ words: [], hints: {} }, { hrId });
    const item = items.find(({ payloadSlim }) => payloadSlim?.src === src);
    if (!item) console.warn(`the entry ${hrId} has no print ${src}`);
    else if (asksFirst) await executeWithSetup(actionMap, { focusedIndex: 0 }, item, ['print']);
    else await executeWithOutSetup(actionMap, { focusedIndex: 0 }, item);
  } catch (error) {
    await reportPrintFailure(src, error);
  }
}

/** Most of what it shows is around the waiting room. */
async function showTour(): Promise<void> {
  createCbNavigateTo('stack')();
  (await loadPart(() => import('#tours/hello.tsx')))?.startHelloTour();
}

/**
 * What a link of the program's own scheme does with the text behind its "#", or with the names between its "/"; false when the
 * program can't do it.
 */
const kinds: Readonly<Record<string, (target: string, names: readonly string[]) => unknown>> = {
  page: (route) => isAnswered('SER_NAVIGATE_TO', { route }) && createCbNavigateTo(route)(),
  query: (query) => {
    if (query === '' || !isAnswered('SAGA_SEARCH_EMIT', { query })) return false;
    forgetField();
    return createCbDispatchSearch(query)();
  },
  open: (url) => url !== '' && openUrl(url),
  report: (_target, [id]) => (id ? void openPracticeReport(id) : false),
  tour: () => void showTour(),
  print: (target, [src, hrId]) => (src && hrId ? void print(src, hrId, target === 'settings') : false),
};

/** Runs a link such as "vesk:query#@pacient novak", which help texts and other programs hand to this one. Never fails. */
export function execProtocol(link: string): void {
  const [, path = '', target = ''] = link.match(/^vesk:(?:\/\/)?([^?#]*)[^#]*(?:#(.*))?$/is) ?? [];
  const [kind = '', ...names] = path.split('/');
  try {
    const run = Object.hasOwn(kinds, kind) ? kinds[kind] : undefined;
    if (!run || run(decodeURIComponent(target), names.map(decodeURIComponent)) === false) console.error('invalid protocol:', link);
  } catch (error) {
    console.error('the link was not opened:', link, error);
  }
}
