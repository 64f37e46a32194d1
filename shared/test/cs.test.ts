import * as cs from 'shared/cs';
import { allCountries, codesEU, dialCodes } from 'shared/csCountries';
import { describe, expect, test } from 'vitest';

test.each([
  [2, cs.hrStates.open, true], // a cancelled entry is not closed
  [5, cs.hrStates.open, false],
  [undefined, cs.hrStates.open, true],
  [5, cs.hrStates.NOTeVysetrenie, true],
  [5, cs.hrStates.closed, true],
  [0, cs.hrStates.NOTeVysetrenie, false],
])('state %s has flag %i: %s', (state, flag, has) => expect(cs.testHrState(state, flag)).toBe(has));

test('a flag is set and unset without touching the others', () => {
  expect([cs.setHrStateFlag(1, 4), cs.unsetHrStateFlag(1, 4), cs.unsetHrStateFlag(5, 4)]).toEqual([5, 1, 1]);
});

test.each([
  [0, undefined, 'on'],
  [4, undefined, 'off'],
  [1, undefined, 'odoslane'],
  [5, undefined, 'off'],
  [5, null, 'off'],
  [4, 1, 'error'],
  [5, 1, undefined],
  [0, 1, 'odoslane'],
  [0, 5, 'on'],
])('reporting of state %i after %s: %s', (state, previous, result) => expect(cs.getHrEVysetrenieState(state, previous)).toBe(result));

test('shortcuts of sections, both ways', () => {
  const map = cs.defaultSectionShortcutMap;
  const shortcuts = ['vd', 'toString', 'xyz'].map((code) => cs.sectionCodeToShortcut(map, code));
  expect(shortcuts).toEqual(['dg', 'toString', 'xyz']);
  expect(cs.sectionCodeToShortcut(map, 'dg', true)).toBe('vd');
});

test('ids with and without a version', () => {
  expect([cs.makeCombinedId({ 'RC ID': 'a' }), cs.makeCombinedId({ 'RC ID': 'a', _version_set_id: 3 })]).toEqual(['a', 'a@3']);
  expect([cs.parseCombinedId('a'), cs.parseCombinedId('a@b@3')]).toEqual([
    ['a', 'a'],
    ['a', '3'],
  ]);
});

describe('care types and specialisations', () => {
  test('the first fitting care type is taken', () => {
    expect(cs.findTypStarostBySpec('253')).toMatchObject({ code: '845', string: 'specialista' });
    expect(cs.findTypStarostByCode(841)?.label).toBe('Všeobecný lekár');
    expect([cs.findTypStarostByCare(5)?.code, cs.findTypStarostByCare('5')]).toEqual(['843', undefined]);
  });

  test('limits of prescribing', () => {
    expect(['154', '329', '367', '020'].map(cs.convertOdbornostToPoSkratka)).toEqual(['GIT', 'HEM', 'PSY', undefined]);
    expect(['AGG', 'PSY', 'constructor'].map((field) => cs.specializaciaUmoznujePo('046', field))).toEqual([true, false, false]);
  });

  test('every specialisation has a label, listed as the settings offer them', () => {
    const codes = Object.keys(cs.specializationLabels);
    expect(codes).toHaveLength(414);
    expect([codes[0], codes.indexOf('997') + 1 === codes.indexOf('G'), codes.at(-1)]).toEqual(['100', true, '098']);
    expect([cs.specializationLabels['020'], cs.specializationLabels['002']]).toEqual(['všeobecné lekárstvo', '002']);
    const known = [...Object.values(cs.specializationCodes), ...Object.values(cs.starostlivost).flatMap(({ specs = [] }) => specs)];
    expect(known.filter((code) => cs.specializationLabels[code] === undefined)).toEqual([]);
  });
});

test('countries and their calling codes', () => {
  const keys = Object.keys(dialCodes);
  expect([keys.length, keys.slice(0, 4), keys.at(-1)]).toEqual([236, ['1', '7', '20', '27'], '5997']);
  expect(['1', '44', '61', '64', '212', '262', '358', '500', '590', '672'].map((code) => dialCodes[code])).toEqual([
    'US',
    'GB',
    'CC',
    'PN',
    'EH',
    'RE',
    'FI',
    'GS',
    'MF',
    'NF',
  ]);
  expect(allCountries.filter(({ EU }) => EU)).toHaveLength(codesEU.length);
});
