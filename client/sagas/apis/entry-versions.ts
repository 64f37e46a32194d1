import type { DekurzJSON, StoredFieldValue } from 'shared/entry-json';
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

const isSame = (one: unknown, other: unknown) => JSON.stringify(one ?? null) === JSON.stringify(other ?? null);
/** What a field says, however it is written out. */
const saidBy = (field: StoredFieldValue | undefined) => field?.props.propValue ?? (field?.value || null);

/**
 * What the user has written, with the appointments as the calendar has moved them meanwhile, where he has left them as they were. It is
 * whole when the calendar has changed nothing else.
 */
function withMovedAppointments(before: DekurzJSON = {}, mine: DekurzJSON = {}, theirs: DekurzJSON = {}) {
  const others = Object.keys({ ...before, ...theirs }).filter((code) => code !== 'obj');
  let isWhole = others.every((code) => isSame(before[code], theirs[code])) && before.obj?.length === theirs.obj?.length;
  const obj = mine.obj?.map((section) => {
    const { objId } = section.props;
    const [was, is] = [before, theirs].map((data) => data.obj?.find(({ props }) => objId && props.objId === objId)?.value);
    if (!was || !is) return section;
    const moved = Object.entries(is).filter(([name, field]) => !isSame(saidBy(field), saidBy(was[name])));
    const taken = moved.filter(([name]) => isSame(saidBy(section.value[name]), saidBy(was[name])));
    isWhole &&= taken.length === moved.length;
    return taken.length > 0 ? { ...section, value: { ...section.value, ...Object.fromEntries(taken) } } : section;
  });
  return { isWhole, data: obj ? { ...mine, obj } : mine };
}

/** Both versions of an entry in one, as far as that can be. Nothing when it isn't known from where the user's began. */
export function mergeEntry(mine: Written, theirs: Written): Merged | undefined {
  const before = versions.get(mine.id ?? '');
  if (!before || before.mt !== mine.mt) return undefined;
  const textOf = (entry: Written, name: string) => JSON.stringify((entry as unknown as Record<string, unknown>)[name] ?? null);
  const isNews = (name: string) => ![before, mine].some((entry) => textOf(entry, name) === textOf(theirs, name));
  const changed = Object.keys(theirs).filter((name) => name !== 'mt' && isNews(name));
  const untouched = changed.filter((name) => !CONTENT.has(name) && textOf(mine, name) === textOf(before, name));
  const joined = changed.includes('data') ? withMovedAppointments(before.data, mine.data, theirs.data) : undefined;
  const isMoved = joined && !isSame(joined.data, mine.data);
  return {
    taken: {
      ...Object.fromEntries(Object.entries(theirs).filter(([name]) => untouched.includes(name))),
      ...(isMoved && { data: joined.data }),
    },
    isWhole: changed.every((name) => untouched.includes(name) || (name === 'data' && joined?.isWhole)),
  };
}
