import { formatDate } from 'shared/dates';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { readNumber } from 'zavuvavez/arithmetic';
import evaluateDateExpression from 'zavuvavez/date-eval';
import stringToDuration, { durationFromString, MAP_EN } from 'zavuvavez/stringtoduration';
import { dateFromText } from 'zavuvavez/typed-date';

test.each([
  ['7,5', 7.5],
  ['1,5+2,5', 4],
  [' 1 + 2 * 3 - 4 / 2 ', 5],
  ['8-2-3', 3],
  ['16/4/2', 2],
  ['-(2+1)*2', -6],
  ['2*-3', -6],
  ['((1))', 1],
  ['7,5 kg', null],
  ['abc', null],
  ['', null],
  ['1 500', 1500],
  ['12\u00a0345\u00a0678,5', 12345678.5],
  ['\u22125', -5],
  ['1 50', null],
  ['1500 200', null],
  ['120 80', null],
  ['1,5 200', null],
  ['1,2,3', null],
  ['1/0', null],
  ['(1+2', null],
  ['1+2)', null],
  ['2*', null],
  ['()', null],
  ['alert(1)', null],
  ['1;2', null],
])('the number %j is %s', (text, value) => expect(readNumber(text)).toBe(value));

describe('a date expression', () => {
  // A Thursday.
  beforeEach(() => void vi.useFakeTimers({ now: new Date(2026, 2, 5, 10, 20), toFake: ['Date'] }));
  afterEach(() => void vi.useRealTimers());

  test.each([
    ['d', '05.03.2026 00:00'],
    ['Dnes', '05.03.2026 00:00'],
    ['teraz', '05.03.2026 10:20'],
    ['v', '04.03.2026 00:00'],
    ['Včera', '04.03.2026 00:00'],
    ['zajtra', '06.03.2026 00:00'],
    ['zt', '02.03.2026 00:00'],
    ['kt', '08.03.2026 23:59'],
    ['zm+1m', '01.04.2026 00:00'],
    ['km', '31.03.2026 23:59'],
    ['zr', '01.01.2026 00:00'],
    ['kr', '31.12.2026 23:59'],
    ['d+3', '08.03.2026 00:00'],
    ['3+d', '08.03.2026 00:00'],
    ['3-d', '02.03.2026 00:00'],
    ['d-1t', '26.02.2026 00:00'],
    ['1t-d', '26.02.2026 00:00'],
    ['d+1m-1', '04.04.2026 00:00'],
    ['d+2*7', '19.03.2026 00:00'],
    ['2*7', '19.03.2026 10:20'],
    ['3d', '08.03.2026 10:20'],
    ['-3d', '02.03.2026 10:20'],
    ['+3', '08.03.2026 10:20'],
    ['-d', '05.03.2026 00:00'],
    ['zt3', '26.03.2026 10:20'],
    ['T3', '26.03.2026 10:20'],
    ['10min', '05.03.2026 10:30'],
    ['2mes', '05.05.2026 10:20'],
    ['km+1m', '30.04.2026 23:59'],
    ['3+4', null],
    ['t3+2', null],
    ['0', null],
    ['d*2', null],
    ['d+(3+4)', null],
    ['d-v', null],
    ['dekurz+1', null],
    ['999999999999', null],
  ])('%j is %s', (text, expected) => {
    const date = evaluateDateExpression(text);
    expect(date && formatDate(date, 'DD.MM.YYYY HH:mm')).toBe(expected);
  });

  test.each([
    'xyz',
    'začiatok_týždňa',
    '3t2d',
    '5dec',
    '12mar',
    'mar5',
    'covid19',
    'apr2026',
    '1m5',
    'constructor',
    '3T',
    'dnes 3',
    '(d',
    'd+',
    '',
    'd$',
  ])('%j is refused', (text) => {
    expect(() => evaluateDateExpression(text)).toThrow();
  });

  test.each([
    ['+ 7', '12.03.2026 10:20'],
    ['-1 rok 2 mes', '05.01.2025 10:20'],
    ['- 1 t 2 d', '24.02.2026 10:20'],
    ['+1 t 2 d', '14.03.2026 10:20'],
    ['+-3', null],
    ['+', null],
  ])('the distance %j leads to %s', (text, expected) => {
    const date = dateFromText(text);
    expect(date && formatDate(date, 'DD.MM.YYYY HH:mm')).toBe(expected);
  });

  test('the caller knows the time of the entry, which stays as it is', () => {
    const entry = new Date(2026, 0, 31, 8);
    const date = evaluateDateExpression('Dekurz+1m', {
      callback: (values) => {
        values.dekurz = entry;
      },
    });
    expect(date).toEqual(new Date(2026, 1, 28, 8));
    expect(entry).toEqual(new Date(2026, 0, 31, 8));
  });
});

test.each([
  ['+3', { days: 3 }],
  ['-14', { days: -14 }],
  ['3t', { weeks: 3 }],
  ['+3 t', { weeks: 3 }],
  ['3 Týždne', { weeks: 3 }],
  ['-2 t', { weeks: -2 }],
  ['t', { weeks: 1 }],
  ['3m', { months: 3 }],
  ['3 min', { minutes: 3 }],
  ['1 rok 2 mes', { years: 1, months: 2 }],
  ['2 hodiny 30 min', { hours: 2, minutes: 30 }],
  ['1 d 2 d', { days: 2 }],
  ['', {}],
  ['3', false],
  ['30', false],
  ['3t2d', false],
  ['3 týždňa', false],
  ['+t', false],
  ['1,5 t', false],
])('the duration %j is %j', (text, expected) => {
  const none = { operation: 1, seconds: 0, minutes: 0, hours: 0, days: 0, weeks: 0, months: 0, years: 0 };
  expect(durationFromString(text)).toEqual(expected ? { ...none, ...(expected as object) } : false);
});

test('an English "m" is a minute', () => expect(stringToDuration('3m', MAP_EN)).toMatchObject({ minutes: 3, months: 0 }));
