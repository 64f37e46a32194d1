import { parseAppointmentForContactInfo } from 'shared/appo-contact-info';
import { getHolidaysForRange, isFreeDay } from 'shared/calendar-helper';
import getTdDispState from 'shared/get-td-disp-state';
import {
  dateDistanceApply,
  dateDistanceDiff,
  dateDistanceSolveRange,
  dateJustTwoDigits,
  dateSlovak,
  getAge,
  secondsToHM,
  secondsToHMS,
  timeInRange,
  timeSlovak,
} from 'shared/time-helper';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';

beforeEach(() => void vi.useFakeTimers({ now: new Date(2026, 2, 5, 10, 20), toFake: ['Date'] }));
afterEach(() => void vi.useRealTimers());

describe('free days', () => {
  test('holidays of a year, the movable ones included', () => {
    expect(Object.keys(getHolidaysForRange(2024))).toEqual(
      ['1-1', '1-6', '3-29', '4-1', '5-1', '5-8', '7-5', '8-29', '9-1', '9-15', '11-1', '11-17', '12-24', '12-25', '12-26'].map(
        (day) => `2024-${day}`,
      ),
    );
    expect(getHolidaysForRange()).toHaveProperty('2026-4-3');
  });

  // Easter Sundays of two centuries' corner years; the Monday after must be free.
  test.each([
    [1961, 4, 2],
    [2008, 3, 23],
    [2011, 4, 24],
    [2018, 4, 1],
    [2024, 3, 31],
    [2026, 4, 5],
    [2038, 4, 25],
    [2049, 4, 18],
  ])('Easter of %i', (year, month, day) => {
    const friday = new Date(year, month - 1, day - 2);
    const monday = new Date(year, month - 1, day + 1);
    expect([friday, monday].map((date) => `${year}-${date.getMonth() + 1}-${date.getDate()}` in getHolidaysForRange(year))).toEqual([
      true,
      true,
    ]);
  });

  test.each([
    ['2026-04-03', true],
    ['2026-04-06', true],
    ['2026-03-31', false],
    ['2026-04-01', false],
    ['2026-03-07', true],
    ['2026-03-08', true],
  ])('%s', (day, free) => expect(isFreeDay(new Date(`${day}T12:00`))).toBe(free));
});

test.each([
  ['19:00', '24:00', '19:00', true],
  ['19:00', '24:00', '23:59', true],
  ['19:00', '24:00', '18:59', false],
  ['00:00', '7:00', '06:59', true],
  ['00:00', '7:00', '07:00', false],
  ['10:15', '10:45', '10:50', false],
])('from %s to %s at %s', (from, to, time, inside) => {
  expect(timeInRange(new Date(`2026-03-05T${time}`), from, to)).toBe(inside);
  expect(() => timeInRange(new Date(), to, from)).toThrow('not a valid time input');
});

test('dates, times and durations as texts', () => {
  const date = new Date(2026, 2, 5, 9, 5);
  expect([dateSlovak(date), dateSlovak(date, true), dateSlovak(date, false, true), timeSlovak(date), timeSlovak(date, true)]).toEqual([
    '5.3.2026',
    '05.03.2026',
    '5.3.',
    '9:05',
    '09:05',
  ]);
  expect(dateJustTwoDigits(new Date(1905, 11, 24), '-')).toBe('24-12-05');
  expect([secondsToHMS(-3725), secondsToHMS(125), secondsToHMS(125, true), secondsToHM(-3725)]).toEqual([
    '-01:02:05',
    '00:02:05',
    '02:05',
    '-01:02',
  ]);
});

test('ages and distances', () => {
  expect(getAge(new Date(2000, 2, 6))).toBe(25);
  expect(getAge(new Date(2000, 2, 5))).toBe(26);
  expect(dateDistanceDiff(new Date(2026, 2, 1), new Date(2024, 0, 31))).toEqual({ Y: 2, M: 1, d: 1 });
  const moved = (parts: object, invert?: boolean) => dateSlovak(dateDistanceApply(new Date(2026, 2, 5), parts, invert));
  expect([moved({ Y: 1, d: 2 }), moved({ M: -1 }), moved({ M: 1 }, true), moved({ M: -1 }, true)]).toEqual([
    '7.3.2027',
    '5.2.2026',
    '5.2.2026',
    '5.4.2026',
  ]);
});

describe('an interval measured from a birth date', () => {
  const born = new Date(2026, 0, 10);
  const months = (from: number, to: number) =>
    dateDistanceSolveRange(born, [
      { targetValue: from, format: 'M' },
      { targetValue: to, format: 'M' },
    ]);
  test('without bounds it lasts until today', () =>
    expect(dateDistanceSolveRange(born, [])).toEqual({ isActive: true, isFuture: false, interval: ['2026-01-10', '2026-03-05'] }));
  test.each([
    [1, 2, { isActive: true, isFuture: false }],
    [0, 1, { isActive: false, isFuture: false }],
    [2, 3, { isFuture: true, isFutureNear: true, isFutureFar: false }],
    [6, 7, { isFuture: true, isFutureNear: false, isFutureFar: false }],
    [24, 36, { isFuture: true, isFutureNear: false, isFutureFar: true }],
  ])('months %i to %i', (from, to, state) => expect(months(from, to)).toMatchObject(state));
});

test('dispensary care is read from the log before the entry', () => {
  const log = [
    { s: 'td', section: { id: 'I10', dispenzarizacia: true, from: '2024-01-02' }, dHr: '2024-02-01' },
    { s: 'td', section: { id: 'E11', dispenzarizacia: true }, dHr: '2024-03-01' },
    { s: 'xtd', section: { id: 'I10' }, dHr: '2025-01-01' },
  ];
  expect(getTdDispState('I10', 2, log)).toEqual({ d: '2024-01-02', state: true });
  expect(getTdDispState('I10', -1, log)).toEqual({ d: null, state: false });
  expect(getTdDispState('E11', 3, log)).toEqual({ d: '2024-03-01', state: true });
  expect(getTdDispState('I10', 0, log)).toEqual({ d: null, state: null });
});

test('contacts in the title of an appointment', () => {
  expect(
    parseAppointmentForContactInfo({ title: 'Ján #VIP jan.novak@Posta.sk 0903123456 00421903123456 +421903123456 421903123456 12345' }),
  ).toEqual(['tag:vip', 'mail:jan.novak@posta.sk', 'tel:+421903123456', 'tel:+421903123456', 'tel:+421903123456', 'tel:+421903123456']);
  expect(parseAppointmentForContactInfo({})).toEqual([]);
});
