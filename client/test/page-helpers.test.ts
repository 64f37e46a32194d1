import { textSearch } from 'shared/search-text';
import { millisecondsToStr } from 'shared/time-helper';
import { expect, test } from 'vitest';
import { pickExtraActions } from '../libs/search-actions.ts';

test.each([
  [999, '<1 sek'],
  [61_000, '1 min'],
  [25 * 3_600_000 + 60_000, '1 deň'],
  [365 * 86_400_000, '1 rok'],
])('%i ms are %s', (milliseconds, text) => expect(millisecondsToStr(milliseconds)).toBe(text));

test('words are found whatever their case and diacritics', () => {
  expect(textSearch('Žltačka typu B', 'hepatitida zltacka')).toBe(true);
  expect(textSearch('zltacka', ['ŽLTAČKA'])).toBe(true);
  expect(textSearch('zltacka', '')).toBe(false);
});

test('only actions that exist and can run are offered; the first is the default', () => {
  const actions = [
    { id: 'open', label: 'Otvoriť', isAvailable: (item: { open: boolean }) => !item.open, callback: () => {} },
    { id: 'print', label: 'Tlač', callback: () => {} },
    { id: 'delete', label: 'Zmazať', callback: () => {} },
  ];
  const overrides = { actionOverrides: { print: { label: 'Vytlačiť' } } };
  expect(pickExtraActions([{ open: true }], ['missing', 'open', 'print', 'delete'], actions, overrides)).toMatchObject([
    { action: 'print', label: 'Vytlačiť', isDefault: true },
    { action: 'delete' },
  ]);
});
