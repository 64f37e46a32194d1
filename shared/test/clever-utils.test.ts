import {
  analyzePatientCode,
  billToLabel,
  billToZp,
  buildPatientCode,
  getCharakterPoistenca,
  isSubset,
  jeKapitovanyFor,
  mergeHrReporting,
  number1000,
  parseSimpleOptions,
  parseVvCheck,
  simpleStrTemplate,
  specKapLog,
  truncateText,
  vvCheckToString,
} from 'shared/cleverUtils';
import type { HrDocument, HrReportingDocument } from 'shared/records';
import { expect, test, vi } from 'vitest';

test.each([
  ['8501011234', '25', 'normal', 'SK', 'VšZP'],
  ['BE8501011234', '25', 'bezdomovec', 'SK', 'VšZP Bezdomovec'],
  ['DO123', '0', 'tmp', 'SK', 'samoplatca Dočasne'],
  ['123456-cz', '24', 'eu', 'CZ', 'DÔVERA EU poistenec'],
  ['123456-US', '2512', 'cudzinec', 'US', 'VšZP Cudzinec'],
  ['123456-XX', '25', 'nezaradeny', 'XX', 'VšZP ?'],
  ['123456', '84', 'ut', 'UA', 'UA odídenec'],
  ['123456', '88', 'cudzinec', 'UA', 'UA tranzit'],
])('the patient code %s with the payer %s', (code, payer, kind, country, label) => {
  expect(getCharakterPoistenca(code, payer)).toBe(kind);
  expect(analyzePatientCode(code, payer)).toMatchObject({ stat: country, error: false });
  expect(billToLabel(code, payer)).toBe(label);
});

test('a patient code is put together again, and one without a country is told', () => {
  expect(analyzePatientCode('123-4a')).toMatchObject({ stat: '4A', error: false });
  expect(analyzePatientCode('123-a4').error).toBe(true);
  expect(buildPatientCode({ typ: 'BE', code: analyzePatientCode('BE8501').code, stat: 'sk' })).toBe('BE8501');
  expect(buildPatientCode({ typ: null, code: '12a', stat: 'cz' })).toBe('12A-CZ');
  expect(['2512', '0', '?', 'BE25', null].map(billToZp)).toEqual(['25', false, false, 'BE25', undefined]);
});

test('checks of procedures are read and written alike; what can not be read is told', () => {
  const logger = { warn: vi.fn() };
  const text = '250a,5702=2/3m,5702=5/1r,1b=1/1r/VD[I10 I11],63=1/7d/VD,*';
  const checks = parseVvCheck(text, logger);
  expect(checks).toMatchObject({ '250a': true, '1b': { count: 1, period: '1r', vd: ['I10', 'I11'] }, 63: { vd: '*' }, '*': true });
  expect(parseVvCheck(vvCheckToString(checks), logger)).toEqual(checks);
  expect(parseVvCheck('1b = 1 / 1 Rok / vd [ I10 ]', logger)).toEqual({ '1b': { count: 1, period: '1r', vd: ['I10'] } });
  expect(logger.warn).not.toHaveBeenCalled();

  expect(parseVvCheck('1b=1/2h,a-b=1/1d,1=2=3,1=x', logger)).toBeNull();
  expect(logger.warn.mock.calls.map(([line]) => /not (a valid )?\w+/.exec(line)?.[0])).toEqual([
    'not a valid duration',
    'not alphanumeric',
    'not a valid vv',
    'not a valid period',
  ]);
});

test('capitation holds with the doctor of the last agreement', () => {
  const entry = (d: string, ownerId: string, s = 'kp') => ({ d, dHr: d, ownerId, s, zp: '25' });
  const [one, two] = ['A10482020@P1', 'B20731020@P2'];
  const _kapSpec = specKapLog({
    x: {},
    y: { kapLog: [entry('2026-03-01', two), entry('2025-01-01', one), entry('2024-01-01', 'A10482009@P1', 'xkp')] },
  });
  expect(jeKapitovanyFor({ _kapSpec }, two)).toEqual({ d: '2026-03-01', zp: '25', ownerId: two });
  for (const other of [one, 'A10482009@P1', 'A10482001@P1']) expect(jeKapitovanyFor({ _kapSpec }, other)).toBeUndefined();
});

test('a regular copy takes the place of what is reported, and leaves entry and copy as they were', () => {
  const section = (id: number, order: number) => ({ id, order, props: {}, value: {} });
  const entry = { data: { _: { tid: 3 }, vv: [section(1, 0)], vd: [section(2, 1)], r: [section(3, 2)] } } as unknown as HrDocument;
  const copy = { data: { _: {}, vv: [section(1, 0), section(2, 1)] } } as unknown as HrReportingDocument;
  const before = JSON.stringify([entry, copy]);
  expect(mergeHrReporting('rProper', entry, copy, 2)).toEqual({
    data: { _: { tid: 3 }, vv: [section(1, 3), section(2, 4)], r: [section(3, 2)] },
  });
  expect(mergeHrReporting('rAmend', entry, copy, 2)).toEqual(copy);
  expect(JSON.stringify([entry, copy])).toBe(before);
});

test('texts and numbers', () => {
  expect(truncateText('krátky text dlhší', 13)).toBe('krátky text …');
  expect(truncateText('nedeliteľné', 5)).toBe('…');
  expect([number1000(1234567.891), number1000(0), number1000(-123456, ''), number1000(null)]).toEqual([
    '1 234 567.891',
    '0',
    '-123,456',
    '',
  ]);
  expect(parseSimpleOptions('a=1,5;&nbsp; b = x y =z;c=;d=2')).toEqual({ a: 1.5, b: 'x y', d: 2 });
  expect(simpleStrTemplate(`$\{a} a $\{b}`, { a: '$&', b: 1 })).toBe('$& a 1');
  const whole = { a: 1, list: [{ id: 1, x: 2 }, { id: 2 }], deep: { b: 2, c: 3 } };
  for (const part of [{ a: 1 }, { deep: { c: 3 } }, { list: [{ id: 2 }, { id: 1 }] }])
    expect([part, isSubset(whole, part)]).toEqual([part, true]);
  for (const part of [{ a: 2 }, { deep: { d: undefined } }, { list: [{ id: 3 }] }, undefined, 1])
    expect([part, isSubset(whole, part)]).toEqual([part, false]);
});
