// The plain 'moment' is another file for the bundler than the one that the locale registers itself with.
import moment from 'moment/moment.js';
import 'moment/locale/sk.js';

moment.locale('sk');

/** A unit of calendar or clock time: `M` is a month, `m` a minute. */
export type DateUnit =
  | ('Y' | 'year' | 'years')
  | ('M' | 'month' | 'months')
  | ('w' | 'week' | 'weeks')
  | ('d' | 'day' | 'days')
  | ('h' | 'hour' | 'hours')
  | ('m' | 'minute' | 'minutes')
  | ('s' | 'second' | 'seconds');

/** Amounts of several units, such as `{ Y: 1, M: 6 }`. */
export type DateParts = { readonly [unit in DateUnit]?: number };

export const isValidDate = (value: unknown): value is Date => value instanceof Date && !Number.isNaN(value.getTime());

/** A date as a form or a stored record gives it. */
export function toDate(value: unknown): Date | undefined {
  const date = value instanceof Date ? value : new Date(value ? String(value) : Number.NaN);
  return isValidDate(date) ? date : undefined;
}

/** The date in local time, written by a pattern of `DD`, `MM`, `YYYY`, `HH`, `mm` and their kin; names are Slovak. */
export const formatDate = (date: Date, pattern: string): string => moment(date).format(pattern);

/** Reads a text that a program wrote by exactly this pattern; null when it is anything else. For what people type: `readTypedDate`. */
export function parseDate(text: string, pattern: string): Date | null {
  const read = moment(text, pattern, true);
  return read.isValid() ? read.toDate() : null;
}

const between = '[^\\d:]+';
const clock = '(?<h>\\d{1,2}) *[:.,\\- ] *(?<m>\\d{1,2})(?: *: *\\d{1,2})?|(?<hh>\\d\\d)(?<mm>\\d\\d)';
const day = `(?<D>\\d{1,2})${between}(?<M>\\d{1,2})`;
const shape = (text: string) => new RegExp(`^\\D*(?:${text})\\D*$`);

const timeShapes = [shape(clock), shape('(?<h>\\d{1,2})')];
const dateShapes = [
  shape(`${day}${between}(?<Y>\\d{4}|\\d{1,2})`),
  shape('(?<D>\\d\\d)(?<M>\\d\\d)(?<Y>\\d{4}|\\d\\d)?'),
  shape(day),
  shape('(?<D>\\d{1,2})'),
  shape(`${day}${between}(?<Y>\\d{4}|\\d{1,2})[^\\d:]*\\s(?:${clock})`),
  shape(`(?<D>\\d\\d)(?<M>\\d\\d)(?<Y>\\d{4}|\\d\\d)[^\\d:]*\\s(?:${clock})`),
  shape(`${day}[^\\d:]*\\s(?<h>\\d{1,2}):(?<m>\\d{1,2})`),
  shape(`${day}${between}(?<Y>\\d{4}|\\d{1,2})${between}(?<h>\\d{1,2}):(?<m>\\d{1,2})`),
  shape('(?<D>\\d\\d)(?<M>\\d\\d)(?<Y>\\d{4}|\\d\\d)(?<hh>\\d\\d)(?<mm>\\d\\d)'),
];

/**
 * Reads a date or a time as people type it: "5.3.26", "5. 3. 2026", "050326", "5/3/2026 14:30", "1430". What the text leaves
 * out is today's; a date without a time begins at midnight. A number is never torn apart to make a date of it: a text that
 * can't be read whole, or names no real day ("31.2.2026"), gives null. With `yearFrom` a day without its year is the first such
 * one from then on: in January "31.12." is yesterday, or eleven months ahead.
 */
export function readTypedDate(text: string, expected: 'date' | 'time' = 'date', yearFrom?: Date | null): Date | null {
  for (const candidate of expected === 'time' ? [...timeShapes, ...dateShapes] : dateShapes) {
    const parts = candidate.exec(text)?.groups;
    if (!parts) continue;
    if (!yearFrom || !parts.M || parts.Y) return realDate(parts);
    const first = yearFrom.getFullYear();
    const [since, dates] = [startOf(yearFrom, 'd'), [first, first + 1].map((year) => realDate({ ...parts, Y: String(year) }))];
    return dates.find((date) => date && date >= since) ?? null;
  }
  return null;
}

/** The year in which a day lies that has happened. */
export const yearUntilNow = (): Date => moveDateBy(new Date(), { Y: -1, d: 1 });
/** That of what begins, ends or is issued about now, and not before the given day. */
export function yearAroundNow(notBefore?: Date | null): Date {
  const begin = moveDate(new Date(), -10, 'M');
  return notBefore && notBefore > begin ? notBefore : begin;
}
/** That of what is planned: such a day may just have passed. */
export const yearAhead = (): Date => moveDate(new Date(), -2, 'M');

/** Of two digits. An operation of "62" was in 1962: hardly anything is dated more than twenty years ahead. */
const fullYear = (short: number, now: Date): number => short + (2000 + short > now.getFullYear() + 20 ? 1900 : 2000);

function realDate({ D, M, Y, h, hh, m, mm }: { [part: string]: string | undefined }): Date | null {
  const now = new Date();
  const year = Y === undefined ? now.getFullYear() : Y.length === 4 ? Number(Y) : fullYear(Number(Y), now);
  const month = M === undefined ? now.getMonth() + 1 : Number(M);
  const dayOfMonth = D === undefined ? now.getDate() : Number(D);
  const hour = Number(h ?? hh ?? 0);
  const minute = Number(m ?? mm ?? 0);
  const date = new Date(year, month - 1, dayOfMonth, hour, minute);
  // No other century is meant: "23.9. 1740" is a time, "5.3.2206" a slip. A clock time that summer time skips is none either.
  const isDay = year >= 1900 && year <= 2100 && date.getMonth() === month - 1 && date.getDate() === dayOfMonth;
  const real = isDay && date.getHours() === hour && date.getMinutes() === minute;
  return real ? date : null;
}

/** The date moved by an amount of one unit; a day that the target month lacks becomes its last one. */
export const moveDate = (date: Date, amount: number, unit: DateUnit): Date => moveDateBy(date, { [unit]: amount });

/** The date moved by several amounts at once. */
export const moveDateBy = (date: Date, parts: DateParts): Date =>
  moment(date)
    .add(parts as moment.DurationInputObject)
    .toDate();

/** The first moment of the date's day, week (from Monday), month or year. */
export const startOf = (date: Date, unit: DateUnit): Date =>
  moment(date)
    .startOf(unit as moment.unitOfTime.StartOf)
    .toDate();

/** The last millisecond of the date's day, week (to Sunday), month or year. */
export const endOf = (date: Date, unit: DateUnit): Date =>
  moment(date)
    .endOf(unit as moment.unitOfTime.StartOf)
    .toDate();

/** Whole units from `from` to `date`, cut toward zero; negative when `date` is the earlier one. */
export const dateDifference = (date: Date, from: Date, unit: DateUnit): number => moment(date).diff(from, unit as moment.unitOfTime.Diff);

/** How far the date is from now, in Slovak words. */
export const relativeToNow = (date: Date): string => moment(date).fromNow();
