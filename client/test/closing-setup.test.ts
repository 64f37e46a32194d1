import { expect, test } from 'vitest';
import { closingRequest, isLastDecember, monthsToClose, readIssueDate } from '../resources/month/closing-setup.ts';

const now = new Date('2027-01-10T10:00:00');
const setup = { month: '2026/12', mode: 'rProper', dniSplatnosti: '30', lekarId: '' };

test('months from this one back to December of the year before last', () => {
  expect([monthsToClose(now).length, monthsToClose(now)[0], monthsToClose(now).at(-1)]).toEqual([14, '2027/01', '2025/12']);
  expect(monthsToClose(new Date('2026-12-31T10:00:00')).at(-1)).toBe('2024/12');
  expect([isLastDecember('2026/12', now), isLastDecember('2025/12', now)]).toEqual([true, false]);
});

test.each([
  ['an earlier month of this year', { month: '2027/02' }, ['28.02.2027', '10.05.2027'], '2027-05-10'],
  ['a correction of it', { month: '2027/02', mode: 'rAmend' }, ['10.05.2027', '10.05.2027'], '2027-05-10'],
  ['last December in the old year', { datumVystavenia: new Date('2026-12-31T12:00') }, [null, '31.12.2026'], '2027-01-10'],
  ['last December in the new year', {}, ['10.01.2027', '10.01.2027'], '2027-01-10'],
])('the days that number the invoices of %s', (_what, change, [datumOdoslania, datumVystavenia], today) => {
  expect(closingRequest({ ...setup, ...change }, ['A'], new Date(`${today}T10:00:00`))).toMatchObject({
    recalculate: false,
    faOpts: { datumOdoslania, datumVystavenia, targetLekarList: ['A'], lekarId: null },
  });
});

test('what can not be invoiced is not asked for', () => {
  expect(closingRequest({ ...setup, dniSplatnosti: '' }, ['A'], now)).toEqual({ error: expect.stringContaining('dní splatnosti') });
  expect(closingRequest({ ...setup, datumVystavenia: new Date('2026-11-30T12:00') }, ['A'], now)).toEqual({
    error: 'Chyba tlače: Dátum odoslania nemôže byť starší ako obdobie uzávierky.',
  });
  const typed = (text: string) => closingRequest({ ...setup, datumVystavenia: readIssueDate(text) }, ['A'], now);
  for (const slip of ['31.12.', '31.12.2027']) expect(typed(slip)).toEqual({ error: expect.stringContaining('31.12.2026') });
  expect(typed('10.1.2027')).toMatchObject({ faOpts: { datumVystavenia: '10.01.2027' } });
  for (const text of ['31.12.26', '31. 12. 2026']) expect(typed(text)).toMatchObject({ faOpts: { datumVystavenia: '31.12.2026' } });
});
