import type { PatientRecord } from 'shared/records';

/** Patients as the server had them last, by id: what the user has changed since is seen from them. */
const versions = new Map<string, PatientRecord>();

export const noteVersion = (patient: PatientRecord): void => void (patient.id && versions.set(patient.id, patient));

const plain = (value: unknown) => JSON.stringify(value ?? null);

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
