import type { HrDocument, HrReportingDocument } from 'shared/records';

type Written = HrDocument | HrReportingDocument;

/** Entries and accounting copies as the server had them last, by id: what a colleague has changed since is seen from them. */
const versions = new Map<string, Written>();

/** Takes over what the server has told of one, which may be some members only. */
export function noteEntry(members: Partial<Written>): void {
  if (members.id) versions.set(members.id, { ...versions.get(members.id), ...members } as Written);
}

/** What is written in an entry, and how far it is: of these one version holds as a whole. */
const CONTENT = new Set(['data', 'type', 'state', 'state_']);

interface Merged {
  /** What the colleague has made of members that the user has left as they were, such as who pays. */
  readonly taken: Partial<Written>;
  /** Nothing was changed by both, and the text by the user alone. */
  readonly isWhole: boolean;
}

/** Both versions of an entry in one, as far as that can be. Nothing when it isn't known from where the user's began. */
export function mergeEntry(mine: Written, theirs: Written): Merged | undefined {
  const before = versions.get(mine.id ?? '');
  if (!before || before.mt !== mine.mt) return undefined;
  const textOf = (entry: Written, name: string) => JSON.stringify((entry as unknown as Record<string, unknown>)[name] ?? null);
  const isNews = (name: string) => ![before, mine].some((entry) => textOf(entry, name) === textOf(theirs, name));
  const changed = Object.keys(theirs).filter((name) => name !== 'mt' && isNews(name));
  const untouched = changed.filter((name) => !CONTENT.has(name) && textOf(mine, name) === textOf(before, name));
  return {
    taken: Object.fromEntries(Object.entries(theirs).filter(([name]) => untouched.includes(name))),
    isWhole: changed.length === untouched.length,
  };
}
