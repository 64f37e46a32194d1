export interface QueryHint {
  readonly val: string;
  readonly op: '+' | '?' | null;
}

export interface SearchQuery {
  /** The sources to search. */
  readonly tags: readonly string[];
  readonly words: readonly string[];
  readonly hints: Readonly<Record<string, QueryHint>>;
  /** What steers the search in place of filtering it: sorting by `hore` and `dole`, `spoj` of the words. */
  readonly special: Readonly<Record<string, QueryHint>>;
  /** The query without its sources. */
  readonly text: string;
}

export const reSourceName = /(^| )(@[.a-z0-9-]+)/gi;
export const reHints = /([+?]?)([a-z0-9/]+)=("[^"]+"|[?a-z0-9-.,*@+]+)?/gi;
export const reSpaces = / {1} +/g;

const specialHints = ['hore', 'dole', 'spoj'];

/**
 * Splits what is typed into the search bar: "@source", hints such as `+kod="7501*"`, and words. With a list of valid sources only
 * those count; what else begins with "@" is a word.
 */
export function parseSearchQuery(
  query: string,
  defaultTags: readonly string[] = [],
  validSourceTags?: readonly string[] | false,
): SearchQuery {
  const isSource = (name: string) => (validSourceTags ? validSourceTags.includes(name) : /^[.a-z0-9-]+$/i.test(name));
  const tags: string[] = [];
  const words: string[] = [];
  const hints: Record<string, QueryHint> = {};
  const special: Record<string, QueryHint> = {};
  const rest: string[] = [];
  for (const piece of query.match(/[+?]?[a-z0-9/]+="[^"]*"|\S+/gi) ?? []) {
    const source = piece.startsWith('@') && piece.slice(1);
    if (source && isSource(source)) {
      tags.push(source);
      continue;
    }
    rest.push(piece);
    const [, op, name, val = ''] = /^([+?]?)([a-z0-9/]+)=(.*)$/i.exec(piece) ?? [];
    if (!name) words.push(piece);
    else (specialHints.includes(name) ? special : hints)[name] = { val: val.replace(/^"|"$/g, ''), op: (op || null) as QueryHint['op'] };
  }
  return { tags: tags.length > 0 ? tags : defaultTags, words, hints, special, text: rest.join(' ') };
}
