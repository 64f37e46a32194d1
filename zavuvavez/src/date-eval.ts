import { type DateParts, endOf, isValidDate, moveDate, moveDateBy, startOf } from 'shared/dates';
import { calculate, evaluate, namesIn, type Operator, parseExpression } from './arithmetic.ts';
import { durationFromString } from './stringtoduration.ts';

/** What a name in a date expression stands for: a moment, an amount of one unit, a number of days, or nothing. */
export type DateExpressionValue = Date | DateParts | number | null;

export interface DateExpressionOptions {
  /** Called with the value of every name in the expression; may set others. */
  readonly callback?: (values: Record<string, DateExpressionValue>) => void;
}

const now = () => new Date();

/** Words for dates and their short forms. `dekurz` is known to the caller only. */
const namedDates = new Map<string, () => Date | null>([
  ['dnes', () => startOf(now(), 'd')],
  ['teraz', now],
  ['vcera', () => startOf(moveDate(now(), -1, 'd'), 'd')],
  ['zajtra', () => startOf(moveDate(now(), 1, 'd'), 'd')],
  ['zaciatok_tyzdna', () => startOf(now(), 'w')],
  ['koniec_tyzdna', () => endOf(now(), 'w')],
  ['zaciatok_mesiaca', () => startOf(now(), 'M')],
  ['koniec_mesiaca', () => endOf(now(), 'M')],
  ['zaciatok_roka', () => startOf(now(), 'Y')],
  ['koniec_roka', () => endOf(now(), 'Y')],
  ['dekurz', () => null],
]);
const otherNames = new Map([
  ['d', 'dnes'],
  ['v', 'vcera'],
  ['včera', 'vcera'],
  ['z', 'zajtra'],
  ['zt', 'zaciatok_tyzdna'],
  ['kt', 'koniec_tyzdna'],
  ['zm', 'zaciatok_mesiaca'],
  ['km', 'koniec_mesiaca'],
  ['zr', 'zaciatok_roka'],
  ['kr', 'koniec_roka'],
]);
const units: { readonly [letter: string]: 'days' | 'weeks' | 'months' | 'years' } = { d: 'days', t: 'weeks', m: 'months', r: 'years' };

function valueOfName(name: string): DateExpressionValue {
  const namedDate = namedDates.get(otherNames.get(name) ?? name);
  if (namedDate) return namedDate();
  const [, unit = '', amount, ending] = name.match(/^z?([dtmr])(\d+)(.*)/) ?? [];
  const key = units[unit];
  // "10min" came here as "m10in": ten minutes, not months.
  const written = ending ? durationFromString(`${amount} ${unit}${ending}`) : key && { [key]: Number(amount) };
  if (!written) throw new Error(`invalid variable name '${name}'`);
  const { operation, ...parts } = { operation: 1, ...written };
  return parts;
}

function moved(date: Date, by: DateExpressionValue, direction: 1 | -1): Date | null {
  if (by === null || by instanceof Date) return null;
  if (typeof by === 'number') return moveDate(date, direction * by, 'd');
  const parts = Object.entries(by).map(([unit, amount]) => [unit, direction * amount]);
  return moveDateBy(date, Object.fromEntries(parts));
}

function apply(operator: Operator, left: DateExpressionValue, right: DateExpressionValue): DateExpressionValue {
  if (operator === '*' || operator === '/') {
    return typeof left === 'number' && typeof right === 'number' ? calculate(operator, left, right) : null;
  }
  const direction = operator === '+' ? 1 : -1;
  // "3+d" is "d+3", and "3-d" is "d-3".
  if (right instanceof Date) return moved(right, left, direction);
  return left instanceof Date ? moved(left, right, direction) : null;
}

/**
 * The moment that a short text such as "d+3", "zm+1m" or "3t" stands for: a named date moved by days, weeks (t), months (m)
 * or years (r), or an amount alone, counted from now. Null when the text has no date in it; throws when it can't be read.
 */
export default function evaluateDateExpression(text: string, options: DateExpressionOptions = {}): Date | null {
  const [, sign, unsigned = ''] = text.trim().match(/^([+-]?)(.*)$/s) ?? [];
  // "3t" becomes the name "t3".
  const expression = parseExpression(unsigned.replace(/(\d+)([dmrt])(?!\d)/g, '$2$1'));
  const values: Record<string, DateExpressionValue> = {};
  for (const name of namesIn(expression)) values[name.toLowerCase()] = valueOfName(name.toLowerCase());
  options.callback?.(values);

  const result = evaluate<DateExpressionValue>(expression, (name) => values[name.toLowerCase()] ?? null, apply);
  const date = result instanceof Date ? result : result && moved(now(), result, sign === '-' ? -1 : 1);
  return isValidDate(date) ? date : null;
}
