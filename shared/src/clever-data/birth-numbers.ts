import { healthInsurers } from '../cs/care.ts';
import { formatDate } from '../dates.ts';
import type { PatientRecord } from '../records.ts';

export interface RcAnalysis {
  /** The number names a real day that is not to come. Whether it is a true number, `isOld` and `isChecked` tell. */
  readonly isValid: boolean;
  /** Nine digits, as until 1953: without a check digit. Missing when the text is no birth number at all. */
  readonly isOld?: boolean;
  /** The check digit agrees. */
  readonly isChecked: boolean;
  /** At noon, so that the day stays the same in neighbouring time zones. */
  readonly birthDate: string | null;
  readonly gender: 'male' | 'female' | null;
  readonly formatedRc: string;
}

/** The day at noon as ISO text, or null when there is no such day. */
function dayAtNoon(year: number, month: number, day: number): string | null {
  const date = new Date(year, month - 1, day, 12);
  return date.getFullYear() === year && date.getMonth() === month - 1 && date.getDate() === day ? date.toISOString() : null;
}

function bareDate(text: string): string | null {
  const [, year = '', month, day] = /^(\d{4}|\d\d)(\d\d)(\d\d)$/.exec(text) ?? [];
  const short = Number(year);
  return year ? dayAtNoon(year.length === 4 ? short : short + (short > 68 ? 1900 : 2000), Number(month), Number(day)) : null;
}

const withoutBlanks = (text: string) => text.replace(/\s/g, '');

/** Reads a birth number: YYMMDD and three or four digits, with a slash or without. Women have 50 added to the month. */
export function verifyRC(text?: string | null): RcAnalysis {
  const formatedRc = withoutBlanks(text ?? '');
  const parts = /^(\d\d)(\d\d)(\d\d)\/*(\d{3})(\d?)$/.exec(formatedRc);
  if (!parts) return { isValid: false, isChecked: false, birthDate: bareDate(formatedRc), gender: null, formatedRc };

  const [yy = 0, mm = 0, day = 0] = parts.slice(1, 4).map(Number);
  const check = parts[5];
  const isOld = !check;
  const year = yy + (isOld || yy >= 54 ? 1900 : 2000);
  const remainder = Number(parts.slice(1, 5).join('')) % 11;
  // From 2004 on a full day has more numbers: 20 is added to the month then.
  const [month, gender] =
    mm > 70 && year > 2003
      ? ([mm - 70, 'female'] as const)
      : mm > 50
        ? ([mm - 50, 'female'] as const)
        : mm > 20 && year > 2003
          ? ([mm - 20, 'male'] as const)
          : ([mm, 'male'] as const);
  const birthDate = dayAtNoon(year, month, day);
  const isValid = birthDate !== null && formatDate(new Date(birthDate), 'YYYY-MM-DD') <= formatDate(new Date(), 'YYYY-MM-DD');
  return {
    isValid,
    isOld,
    isChecked: !isOld && (remainder === 10 ? 0 : remainder) === Number(check),
    birthDate: isValid ? birthDate : null,
    gender,
    formatedRc,
  };
}

/** The patient's code for insurers: the birth number without slash and blanks. */
export const fixCode = <T extends string | null | undefined>(text: T): T =>
  (text ? withoutBlanks(text).replaceAll('/', '').toUpperCase() : text) as T;

/** The birth number with its slash. */
export function fixRc<T extends string | null | undefined>(text: T): T {
  if (!text) return text;
  const number = withoutBlanks(text);
  return (number.length > 8 && number[6] !== '/' ? `${number.slice(0, 6)}/${number.slice(6)}` : number) as T;
}

/** What a birth number tells of a patient. */
export function rcToFields(text: string): Pick<PatientRecord, 'gender' | 'birthDate' | 'code' | 'rc'> {
  const { isValid, gender, birthDate } = verifyRC(text);
  return { gender, birthDate, code: fixCode(text), ...(isValid && { rc: fixRc(text) }) };
}

/** A word that may become a birth number while it is typed. */
export const rxPossibleRC = /^[0-9/]+$/;
export const reRcSureSequence = /(p|P|\b)((\d\d)(\d\d)(\d\d)[ /]*((\d\d\d)(\d?))?)\b/;

const rxInsurer = new RegExp(`(?<!\\S)(?:${healthInsurers.map(({ code }) => code).join('|')})(?!\\d{3}|\\.\\d)`, 'g');

/**
 * The payer that a text names: the only one of the insurers' numbers at the start of a word. Birth numbers of 2024, 2025 and
 * 2027 begin so too, and dates.
 */
export function mineCreatePatientString(text: string): { readonly billto?: string } {
  const found = text.match(rxInsurer) ?? [];
  return found.length === 1 && found[0] ? { billto: found[0] } : {};
}
