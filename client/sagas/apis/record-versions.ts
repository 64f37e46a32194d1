import { hrStates, testHrState, withdrawalCodes } from 'shared/cs/entries';
import type { DekurzJSON, DekurzSectionRecord, StoredFieldValue } from 'shared/entry-json';
import type { HrDocument, HrReportingDocument, PatientRecord } from 'shared/records';
import { sentToPharmacies } from 'shared/sending';

type Written = HrDocument | HrReportingDocument;
type Versioned = PatientRecord | Written;

const KEPT = 5;
/**
 * Records as the server has had them, by id, the latest last. By its stamp each version that the user works on finds the one from which
 * it began: so it is seen what he has changed since, and what a colleague has.
 */
const versions = new Map<string, readonly Versioned[]>();

/** The server has told of a version. */
export function noteVersion(record: Versioned): void {
  const { id, mt } = record;
  if (id) versions.set(id, [...(versions.get(id) ?? []).filter((each) => each.mt !== mt), record].slice(-KEPT));
}

/** The version from which this one began; nothing when the page doesn't know it. */
export const versionOf = <R extends Versioned>({ id, mt }: R): R | undefined =>
  versions.get(id ?? '')?.find((each) => each.mt === mt) as R | undefined;

const plain = (value: unknown) => JSON.stringify(value ?? null);
const isSame = (one: unknown, other: unknown) => plain(one) === plain(other);

/** The answer to a save got lost. What the server has as it was sent is no change of a colleague's: both go on from that. */
export function noteAgreed(sent: Versioned, theirs: Versioned): void {
  const before = versionOf(sent);
  const isAgreed = ([name, value]: [string, unknown]) => name !== 'mt' && isSame(value, (sent as Readonly<Record<string, unknown>>)[name]);
  if (before) noteVersion({ ...before, ...Object.fromEntries(Object.entries(theirs).filter(isAgreed)) });
}

// --- Entries and accounting copies ----------------------------------------------------------------------------------

/** What is written in an entry, and how far it is: of these one version holds as a whole. */
const CONTENT = new Set(['data', 'type', 'state', 'state_']);

interface Merged {
  /** What the colleague has made of members that the user has left as they were, such as who pays. */
  readonly taken: Partial<Written>;
  /** Nothing was changed by both, and the text by the user alone. */
  readonly isWhole: boolean;
}

/** What a field says, however it is written out. */
const saidBy = (field: StoredFieldValue | undefined) => field?.props.propValue ?? (field?.value || null);

/** What services outside the practice answer about a section, while somebody may be writing in its entry. Nobody types it. */
const ANSWERS = ['barcode', 'error', 'error_zp', 'idDpn', 'sent', 'status'];
const ANSWERED = ['edpn', 'link', 'z-covid', ...withdrawalCodes, ...sentToPharmacies];

/**
 * What the user has written, with the appointments as the calendar has moved them meanwhile, where he has left them as they were, and
 * with what services have answered. It is whole when nothing else was changed.
 */
function withNewsOfOthers(before: DekurzJSON = {}, mine: DekurzJSON = {}, theirs: DekurzJSON = {}) {
  const changed = Object.keys({ ...before, ...theirs }).filter((code) => !isSame(before[code], theirs[code]));
  const isOfOthers = (code: string) => code === 'obj' || ANSWERED.includes(code);
  const isHere = (code: string) => code === 'obj' || before[code]?.every(({ id }) => mine[code]?.some((section) => section.id === id));
  const idsIn = (data: DekurzJSON, code: string) => data[code]?.map(({ id, props }) => (code === 'obj' ? props.objId : id));
  let isWhole = changed.every((code) => isOfOthers(code) && isHere(code) && isSame(idsIn(before, code), idsIn(theirs, code)));
  const join = (code: string, section: DekurzSectionRecord): DekurzSectionRecord => {
    const { id, props } = section;
    const isIt = (other: DekurzSectionRecord) => (code === 'obj' ? props.objId && other.props.objId === props.objId : other.id === id);
    const [was, is] = [before, theirs].map((data) => data[code]?.find(isIt));
    if (!was || !is) return section;
    const isLeft = (name: string) => isSame(saidBy(section.value[name]), saidBy(was.value[name]));
    const moved = Object.entries(is.value).filter(([name, field]) => !isSame(saidBy(field), saidBy(was.value[name])));
    const taken = moved.filter(([name]) => (code === 'obj' ? isLeft(name) : ANSWERS.includes(name)));
    const marks = Object.entries(is.props).filter(([name, mark]) => !isSame(mark, was.props[name]));
    isWhole &&= taken.length === moved.length;
    if (taken.length + marks.length === 0) return section;
    return { ...section, props: { ...props, ...Object.fromEntries(marks) }, value: { ...section.value, ...Object.fromEntries(taken) } };
  };
  const joined = changed
    .filter(isOfOthers)
    .flatMap((code) => (mine[code] ? [[code, mine[code].map((section) => join(code, section))]] : []));
  return { data: { ...mine, ...Object.fromEntries(joined) } as DekurzJSON, isWhole };
}

/** It was closed and still is; only the user has opened it, to change it. */
const isStillClosed = (before: Written, mine: Written, theirs: Written): boolean =>
  testHrState(mine.state, hrStates.open) &&
  [before, theirs].every(({ state }) => testHrState(state, hrStates.closed) && !testHrState(state, hrStates.canceled));

/** Both versions of an entry in one, as far as that can be. Nothing when it isn't known from where the user's began. */
export function mergeEntry(mine: Written, theirs: Written): Merged | undefined {
  const before = versionOf(mine);
  if (!before) return undefined;
  const textOf = (entry: Written, name: string) => plain((entry as unknown as Record<string, unknown>)[name]);
  const isNews = (name: string) => ![before, mine].some((entry) => textOf(entry, name) === textOf(theirs, name));
  const changed = Object.keys(theirs).filter((name) => name !== 'mt' && isNews(name));
  const untouched = changed.filter((name) => !CONTENT.has(name) && textOf(mine, name) === textOf(before, name));
  const joined = changed.includes('data') ? withNewsOfOthers(before.data, mine.data, theirs.data) : undefined;
  const isMoved = joined && !isSame(joined.data, mine.data);
  return {
    taken: {
      ...Object.fromEntries(Object.entries(theirs).filter(([name]) => untouched.includes(name))),
      ...(isMoved && { data: joined.data }),
    },
    isWhole: changed.every(
      (name) =>
        untouched.includes(name) || (name === 'data' && joined?.isWhole) || (name === 'state' && isStillClosed(before, mine, theirs)),
    ),
  };
}

// --- Patients -------------------------------------------------------------------------------------------------------

const isOwn = (name: string) => name !== 'id' && name !== 'mt' && !name.startsWith('@');

/**
 * What the user takes over of a newer version, with his own changes beside it. Nothing when both have changed the same: then he has to
 * choose.
 */
export function takeNews(mine: PatientRecord, theirs: PatientRecord): Partial<PatientRecord> | undefined {
  const [own, other, before] = [mine, theirs, versionOf<PatientRecord>(mine)] as readonly (Readonly<Record<string, unknown>> | undefined)[];
  if (!before) return undefined;
  const isNews = (name: string) => plain(other?.[name]) !== plain(before[name]) && plain(other?.[name]) !== plain(own?.[name]);
  const news = Object.keys({ ...before, ...theirs }).filter((name) => isOwn(name) && isNews(name));
  if (news.some((name) => plain(own?.[name]) !== plain(before[name]))) return undefined;
  return Object.fromEntries(news.map((name) => [name, other?.[name] ?? null]));
}

/** What the user has left as it was, in the form in which somebody else has it now. */
export function takeUntouched(mine: PatientRecord, theirs: PatientRecord): Partial<PatientRecord> {
  const before: object | undefined = versionOf<PatientRecord>(mine);
  const names = Object.keys(before ? mine : {}).filter(isOwn);
  const member = (record: object | undefined, name: string) => (record as Readonly<Record<string, unknown>>)[name];
  const untouched = names.filter((name) => plain(member(mine, name)) === plain(member(before, name)));
  return Object.fromEntries(untouched.map((name) => [name, member(theirs, name) ?? null]));
}

// They tell who a patient is: a change of theirs was meant for one record only.
const IDENTIFYING = ['id', 'mt', 'code', 'rc'];

/** What the user has changed of a patient's data, without what tells who he is. */
export function takeChanged(mine: PatientRecord): Partial<PatientRecord> {
  const before = versionOf(mine);
  const untouched = takeUntouched(mine, mine);
  const isChanged = ([name]: [string, unknown]) => !Object.hasOwn(untouched, name) && !IDENTIFYING.includes(name) && !name.startsWith('@');
  return before ? Object.fromEntries(Object.entries(mine).filter(isChanged)) : {};
}
