import { formatDate, isValidDate, moveDateBy, parseDate, startOf } from '../dates.ts';
import type { PatientRecord } from '../records.ts';
import { dateDistance, getAge } from '../time-helper.ts';

type PersonField = 'code' | 'title' | 'firstName' | 'lastName' | 'birthDate' | 'billTo';

/** A patient as lists, dialogs and appointments pass him around. */
export type Person = { readonly patientId?: string | null | undefined } & { readonly [F in PersonField]?: PatientRecord[F] | undefined };

/** A patient as a search finds him. */
export interface FoundPerson {
  readonly payloadSlim: {
    readonly ids: { readonly id?: string; readonly code?: string };
    readonly props: { readonly [F in PersonField]?: PatientRecord[F] };
  };
}

export const buildPersonFromStore = ({ id, code, title, firstName, lastName, birthDate, billTo }: PatientRecord): Person => ({
  patientId: id,
  code,
  title,
  firstName,
  lastName,
  birthDate,
  billTo,
});

export function buildPersonFromSearch({ payloadSlim: { ids, props } }: FoundPerson): Person {
  const { title, firstName, lastName, birthDate } = props;
  return { patientId: ids.id, code: ids.code, title, firstName, lastName, birthDate };
}

export const getQueryIdForPerson = (record: FoundPerson | Person | PatientRecord): string | null | undefined => {
  if ('payloadSlim' in record) return record.payloadSlim.ids.id;
  return ('patientId' in record ? record.patientId : undefined) || ('id' in record ? record.id : undefined);
};

type Name = { readonly [Part in 'title' | 'lastName' | 'firstName']?: PatientRecord[Part] | undefined };
export const buildFullNameFromPatientDoc = ({ title, lastName, firstName }: Name): string =>
  [title, lastName, firstName]
    .map((part) => part?.trim())
    .filter(Boolean)
    .join(' ');

export interface NameParts {
  readonly first: string;
  readonly last: string;
  readonly prefix: string;
  readonly middle: string;
  readonly suffix: string;
}

/** Takes a name apart: what has a dot is a title, before, between or behind the names. */
export function parseFullname(text: string): NameParts {
  let first = '';
  let last = '';
  const titles = { prefix: [] as string[], middle: [] as string[], suffix: [] as string[] };
  for (const piece of text.split(/\s+/).filter(Boolean)) {
    if (piece.includes('.')) titles[last ? 'suffix' : first ? 'middle' : 'prefix'].push(piece);
    else if (!first) first = piece;
    else {
      if (last) titles.middle.push(last);
      last = piece;
    }
  }
  return { first, last, prefix: titles.prefix.join(' '), middle: titles.middle.join(' '), suffix: titles.suffix.join(' ') };
}

/** A short form of an identity's code: the specialisation and the end of the provider's code. */
export function shortenLekar(code?: string | null): string {
  if (!code?.includes('@')) return (code ?? '').slice(0, 13);
  const [doctor = '', provider = ''] = code.split('@');
  return `${doctor.slice(-3)}@${provider.slice(-3)}`;
}

/** The initials of a doctor. */
export const cleanUpLekarName = (name: string): string =>
  name
    .replace(/prof\.?/i, '')
    .replace(/mudr\.?/i, '')
    .trim()
    .split(/\s+/)
    .slice(0, 2)
    .map((piece) => piece.charAt(0).toUpperCase())
    .join('');

/** The key of a doctor in the code systems. */
export const buildCsLekarId = (code: string, subKey?: string): string => `lekar/${code}${subKey ? `/${subKey}` : ''}`;

export const parseKodLekar = (text: string): string | undefined => /[A-Z]\d{8}(?!\d)/.exec(text)?.[0];
export const parseKodPzs = (text: string): string | undefined => /[A-Z]\d{11}(?!\d)/.exec(text)?.[0];

/** The code of a drug or medical aid, when the text holds exactly one. */
export function parseKodLiekPomocka(text: string): string | undefined {
  const found = (text.match(/[A-Z]{1,2}[A-Z0-9]{4,6}/g) ?? []).filter((run) => /.\d/.test(run));
  return found.length === 1 ? found[0] : undefined;
}

// --- Dates and age --------------------------------------------------------------------------------------------------

/** The day at noon: so it stays the same day in neighbouring time zones. */
export function toSafeDate(value?: Date | string | number | null): string {
  const date = value === undefined || value === null || value === '' ? new Date() : new Date(value);
  date.setHours(12, 0);
  return date.toISOString();
}

/** The first moment of a day written as 05.03.2026. */
export const humanToIsoDate = (text: string): string | null => parseDate(text, 'DD.MM.YYYY')?.toISOString() ?? null;

export function isoDate2YYYYMMDD(date?: Date | string | null, separator = '-'): string {
  return date ? formatDate(new Date(date), ['YYYY', 'MM', 'DD'].join(separator)) : '';
}

/** The year of birth and the age, the more exact the younger. */
export function constructAgeString(birthDate?: Date | string | null): string {
  const day = birthDate ? new Date(birthDate) : undefined;
  if (!isValidDate(day)) return 'vek ?';
  const [born, now] = [startOf(day, 'day'), startOf(new Date(), 'day')];
  const age = getAge(born, now);
  const year = born.getFullYear();
  if (age >= 18) return `${year} - ${age}r`;
  const M = dateDistance(now, 'M', moveDateBy(born, { Y: age }));
  const afterMonths = moveDateBy(born, { Y: age, M });
  if (age >= 2) return `${year} - ${age}r ${M}m ${dateDistance(now, 'd', afterMonths)}d`;
  const w = dateDistance(now, 'w', afterMonths);
  const d = dateDistance(now, 'd', moveDateBy(afterMonths, { w }));
  return `${year} - ${age}r ${M}m ${w}t ${d}d / ${dateDistance(now, 'M', born)}m`;
}
