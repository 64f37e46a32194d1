import { type DateParts, type DateUnit, dateDifference, formatDate, isValidDate, moveDate, moveDateBy } from './dates.ts';

const twoDigits = (value: number) => String(value).padStart(2, '0');

/** 5.3.2026, 05.03.2026 with two digits, 5.3. without the year. */
export const dateSlovak = (date: Date, isTwoDigits = false, withoutYear = false): string =>
  formatDate(date, isTwoDigits ? 'DD.MM.' : 'D.M.') + (withoutYear ? '' : date.getFullYear());

/** 9:05, or 09:05 with a two-digit hour. */
export const timeSlovak = (date: Date, isTwoDigitHour = false): string => formatDate(date, isTwoDigitHour ? 'HH:mm' : 'H:mm');

export const dateTimeSlovak = (date: Date, isTwoDigits = false, withoutYear = false): string =>
  `${dateSlovak(date, isTwoDigits, withoutYear)} ${timeSlovak(date)}`;

export const twoDigitYear = (date: Date): string => twoDigits(date.getFullYear() % 100);
export const twoDigitMonth = (date: Date): string => twoDigits(date.getMonth() + 1);

/** Day, month and year: 05032026. */
export const dateJustDigits = (date: Date, separator = ''): string =>
  [twoDigits(date.getDate()), twoDigitMonth(date), date.getFullYear()].join(separator);

/** Day, month and year, two digits each: 050326. */
export const dateJustTwoDigits = (date: Date, separator = ''): string =>
  [twoDigits(date.getDate()), twoDigitMonth(date), twoDigitYear(date)].join(separator);

/** Whether the time of day lies in the interval; the end ("24:00" is midnight) no longer belongs to it. */
export function timeInRange(date: Date, from: string, to: string): boolean {
  const start = minutesOfDay(from);
  const end = minutesOfDay(to);
  if (!(start <= end)) throw new Error('not a valid time input');
  const time = date.getHours() * 60 + date.getMinutes();
  return start <= time && time < end;
}

/** Of a time of day, since midnight. */
export function minutesOfDay(time: string): number {
  const [hours, minutes] = time.split(':').map(Number);
  return (hours ?? Number.NaN) * 60 + (minutes ?? 0);
}

/** -01:02:05; the hours can be left out while they are 0. */
export function secondsToHMS(seconds: number, hoursOnlyIfNotZero = false): string {
  const total = Math.floor(Math.abs(seconds));
  const hours = Math.floor(total / 3600);
  const parts = [Math.floor(total / 60) % 60, total % 60];
  if (hours || !hoursOnlyIfNotZero) parts.unshift(hours);
  return (seconds < 0 ? '-' : '') + parts.map(twoDigits).join(':');
}

/** -01:02 */
export const secondsToHM = (seconds: number): string => secondsToHMS(seconds).slice(0, -3);

/** Whole years of age on the reference day. */
export function getAge(born: Date, reference = new Date()): number {
  const monthAndDay = (date: Date) => date.getMonth() * 100 + date.getDate();
  return reference.getFullYear() - born.getFullYear() - (monthAndDay(reference) < monthAndDay(born) ? 1 : 0);
}

/** Milliseconds from the date to now. */
export const dateDiffToNow = (date: Date): number => Date.now() - date.getTime();

/** Whole units from `from` to the date, negative when the date is the earlier one. */
export const dateDistance = (date: Date, unit: DateUnit, from = new Date()): number => dateDifference(date, from, unit);

/** The way from `from` to the date in whole years, then months, then days. */
export function dateDistanceDiff(date: Date, from = new Date()): { Y: number; M: number; d: number } {
  const Y = dateDifference(date, from, 'Y');
  const M = dateDifference(date, moveDate(from, Y, 'Y'), 'M');
  return { Y, M, d: dateDifference(date, moveDateBy(from, { Y, M }), 'd') };
}

/** The date moved forward by the parts, or back when one of them is negative; `invert` turns the direction. */
export function dateDistanceApply(date: Date, parts: DateParts, invert = false): Date {
  const back = Object.values(parts).some((amount) => amount < 0) !== invert;
  const amounts = Object.entries(parts).map(([unit, amount]) => [unit, back ? -Math.abs(amount) : Math.abs(amount)]);
  return moveDateBy(date, Object.fromEntries(amounts));
}

export const dateDistanceSolve = (date: Date, unit: DateUnit, amount: number): Date => moveDate(date, amount, unit);

/** One end of an interval, measured from a reference date such as the day of birth. */
export interface DateBound {
  readonly targetValue: number;
  readonly format: DateUnit;
}

export interface DateRangeState {
  readonly isActive: boolean;
  readonly isFuture: boolean;
  /** Known only for an interval that is still to come. */
  readonly isFutureNear?: boolean | undefined;
  readonly isFutureFar?: boolean | undefined;
  /** First and last day, written YYYY-MM-DD. */
  readonly interval: readonly [string, string];
}

const nearDays = 30;
const farDays = 365;

/** Where today lies to the interval between two bounds: without a start it begins on the reference day, without an end today. */
export function dateDistanceSolveRange(
  reference: Date,
  [start, end]: readonly [(DateBound | null | undefined)?, (DateBound | null | undefined)?],
): DateRangeState {
  const today = calendarDay(new Date());
  const base = calendarDay(reference);
  const written = (date: Date) => formatDate(date, 'YYYY-MM-DD');
  const first = start ? moveDate(base, start.targetValue, start.format) : base;
  const interval = [written(first), written(end ? moveDate(base, end.targetValue, end.format) : today)] as const;
  const isActive = interval[0] <= written(today) && written(today) <= interval[1];
  const isFuture = !isActive && interval[0] >= written(today);
  if (!isFuture) return { isActive, isFuture, interval };
  const days = dateDifference(first, new Date(), 'd');
  return { isActive, isFuture, isFutureNear: days <= nearDays, isFutureFar: days > farDays, interval };
}

/** The start of the day that the moment falls on at UTC+2, so that midnights stored in winter and in summer keep their day. */
function calendarDay(date: Date): Date {
  const shifted = new Date(date.getTime() + 2 * 3_600_000);
  return new Date(shifted.getUTCFullYear(), shifted.getUTCMonth(), shifted.getUTCDate());
}

let distance: Intl.RelativeTimeFormat | undefined;

/** How far the date is from now, in words: "o 3 dni", "pred 2 mesiacmi". */
export function dateDiffToSlovak(date: Date): string {
  const now = new Date();
  const unit = (['year', 'month', 'day', 'hour', 'minute'] as const).find((each) => dateDifference(date, now, each)) ?? 'second';
  distance ??= new Intl.RelativeTimeFormat('sk'); // the first one takes 30 ms, which no program waits for at its start
  return distance.format(dateDifference(date, now, unit), unit);
}

/** A date as ISO 8601 text, anything else as it is. */
export const toIsoString = <T>(value: T): T | string => (isValidDate(value) ? value.toISOString() : value);

const UNITS = [
  [365 * 86_400, ' rok'],
  [86_400, ' deň'],
  [3600, ' hod'],
  [60, ' min'],
  [1, ' sek'],
] as const;

/** How long something takes, in its largest whole unit. */
export function millisecondsToStr(duration: number): string {
  const found = UNITS.find(([seconds]) => duration >= seconds * 1000);
  return found ? `${Math.floor(duration / 1000 / found[0])}${found[1]}` : '<1 sek';
}
