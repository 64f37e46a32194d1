import type { PatientRecord } from 'shared/records';

/** Patients as the server had them last, by id: what the user has changed since is seen from them. */
const versions = new Map<string, PatientRecord>();

export const versionOf = (id: string): PatientRecord | undefined => versions.get(id);
/** What a colleague has made of one since may arrive before the answer to a save. */
export function noteVersion(patient: PatientRecord): void {
  const { id, mt } = patient;
  if (id && (versions.get(id)?.mt ?? '') <= (mt ?? '')) versions.set(id, patient);
}

const plain = (value: unknown) => JSON.stringify(value ?? null);
const isOwn = (name: string) => name !== 'id' && name !== 'mt' && !name.startsWith('@');

/**
 * What the user takes over of a newer version, with his own changes beside it. Nothing when both have changed the same: then he has to
 * choose.
 */
export function takeNews(mine: PatientRecord, theirs: PatientRecord): Partial<PatientRecord> | undefined {
  const [own, other, before] = [mine, theirs, versions.get(mine.id ?? '')] as readonly (Readonly<Record<string, unknown>> | undefined)[];
  if (!before) return undefined;
  const isNews = (name: string) => plain(other?.[name]) !== plain(before[name]) && plain(other?.[name]) !== plain(own?.[name]);
  const news = Object.keys({ ...before, ...theirs }).filter((name) => isOwn(name) && isNews(name));
  if (news.some((name) => plain(own?.[name]) !== plain(before[name]))) return undefined;
  return Object.fromEntries(news.map((name) => [name, other?.[name] ?? null]));
}

/** What the user has left as it was, in the form in which somebody else has it now. */
export function takeUntouched(mine: PatientRecord, theirs: PatientRecord): Partial<PatientRecord> {
  const before: object | undefined = versions.get(mine.id ?? '');
  const names = Object.keys(before ? mine : {}).filter((name) => name !== 'id' && name !== 'mt');
  const member = (record: object | undefined, name: string) => (record as Readonly<Record<string, unknown>>)[name];
  const untouched = names.filter((name) => plain(member(mine, name)) === plain(member(before, name)));
  return Object.fromEntries(untouched.map((name) => [name, member(theirs, name) ?? null]));
}

// They tell who a patient is: a change of theirs was meant for one record only.
const IDENTIFYING = ['id', 'mt', 'code', 'rc'];

/** What the user has changed of a patient's data, without what tells who he is. */
export function takeChanged(mine: PatientRecord): Partial<PatientRecord> {
  const before = versions.get(mine.id ?? '');
  const untouched = takeUntouched(mine, mine);
  const isChanged = ([name]: [string, unknown]) => !Object.hasOwn(untouched, name) && !IDENTIFYING.includes(name) && !name.startsWith('@');
  return before ? Object.fromEntries(Object.entries(mine).filter(isChanged)) : {};
}
