import type { ClassOptions, FieldOptions } from 'shared/search-result';
import { expect, test } from 'vitest';
import { csJednotkaDavkovania } from 'zavuvavez/erecept-ciselniky';
import { initClassOptions } from '../configs/class-options.ts';
import { formBuilder } from '../resources/converters/form-builder.ts';
import { formValFlat } from '../resources/converters/form-val-flat.ts';
import { secClassToIcon } from '../resources/converters/sec-class-to-icon.ts';
import { toFixed } from '../resources/converters/to-fixed.ts';
import { truncate } from '../resources/converters/truncate.ts';
import { getDefaultOption, vazbaJednotkaDavkovania } from '../resources/converters/vazba-jednotka-davkovania.ts';

test('texts and numbers', () => {
  expect([truncate('12345678901'), truncate('1234567890')]).toEqual(['1234567890…', '1234567890']);
  expect([toFixed(7, 1), toFixed('7.26', 1), toFixed(0, 1), toFixed('asi 7', 1)]).toEqual(['7.0', '7.3', 0, 'asi 7']);
});

test('dosing units of a form', () => {
  const units = (form?: string) => vazbaJednotkaDavkovania(csJednotkaDavkovania, form).map(({ id }) => id);
  expect([units(), units('XYZ'), units('TBL')]).toEqual([[''], [], ['DRG', 'TAB', '']].map((each) => expect.arrayContaining(each)));
  expect([getDefaultOption('TBL'), getDefaultOption(undefined)]).toEqual(['TAB', '']);
});

test.each([
  ['tbl flm', 'pills'],
  ['sol inj', 'syringe'],
  ['gtt oph', 'eye-dropper'],
  ['ung', null],
  [undefined, null],
])('a drug of the form "%s" has the icon %s', (f, icon) =>
  expect(secClassToIcon({ classId: 'liek', itemId: '1', payloadSlim: { ids: { f } } })).toBe(icon),
);

const shown = (value: unknown, options: FieldOptions) => {
  const liek: ClassOptions = { props: { positions: ['info.value'], fields: { 'info.value': options } } };
  initClassOptions({ liek });
  return formBuilder({ classId: 'liek', itemId: '1', info: { value, 'value-hover': 'viac' } }, 'props');
};

test.each<[unknown, FieldOptions, string | undefined]>([
  ['1', { format: 'YesNo' }, 'áno - viac'],
  [0, { format: 'YesNo' }, 'nie - viac'],
  [new Date(2026, 2, 5, 14, 30), { format: 'date-time' }, '14:30 05.03.26 - viac'],
  [new Date(2026, 2, 5), { format: 'date' }, '05.03.26'],
  ['A', { mapValue: { A: 'ambulantne' } }, 'ambulantne - viac'],
  [[['a', 'b'], 'c', null], {}, 'a - b, c'],
  ['', { default: 'nič' }, 'nič - viac'],
  ['', {}, undefined],
  [undefined, { default: 'nič' }, undefined],
])('%j with %j is shown as "%s"', (value, options, text) => {
  const [field] = shown(value, options);
  expect(field && formValFlat(field.value)).toBe(text);
});

test('without fields of its own a class shows all texts of its items, by their names', () => {
  initClassOptions({ liek: { detail: true } });
  const item = { classId: 'liek', itemId: '1', z: 1, displayName: 'Ibalgin' };
  expect(formBuilder(item, 'detail').map(({ label }) => label)).toEqual(['classId', 'displayName', 'itemId']);
  expect(formBuilder(item, 'props')).toEqual([]);
});

test('who has died is marked', () => {
  initClassOptions({ pacient: { props: { positions: ['info.ztatuz'], fields: { 'info.ztatuz': { data: { plugin: 'ztatuz' } } } } } });
  const patient = (ztatuz: object) => formBuilder({ classId: 'pacient', itemId: '1', info: { ztatuz } }, 'props');
  expect(patient({ isActive: false, jeMrtvy: true })).toMatchObject([{ label: 'umrel' }]);
  expect(patient({ isActive: true })).toEqual([]);
});
