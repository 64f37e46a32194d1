import { isAnswered } from '#libs/answered-actions';
import { createCbDispatchSearch, createCbNavigateTo } from '#libs/callback-repo';
import { openUrl } from '#libs/open-url';

/** What a link of the program's own scheme does with the text behind its "#"; false when the program can't do it. */
const kinds: Readonly<Record<string, (target: string) => unknown>> = {
  page: (route) => isAnswered('SER_NAVIGATE_TO', { route }) && createCbNavigateTo(route)(),
  query: (query) => isAnswered('SAGA_SEARCH_EMIT', { query }) && createCbDispatchSearch(query)(),
  open: openUrl,
};

/** Runs a link such as "vesk:query#@pacient novak", which help texts and other programs hand to this one. Never fails. */
export function execProtocol(link: string): void {
  const [, kind = '', target = ''] = link.match(/^vesk:(?:\/\/)?([^/?#]*)[^#]*(?:#(.*))?$/is) ?? [];
  try {
    const run = Object.hasOwn(kinds, kind) && target ? kinds[kind] : undefined;
    if (!run || run(decodeURIComponent(target)) === false) console.error('invalid protocol:', link);
  } catch (error) {
    console.error('the link was not opened:', link, error);
  }
}
