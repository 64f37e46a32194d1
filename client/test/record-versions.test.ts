import type { DekurzSectionRecord } from 'shared/entry-json';
import type { HrDocument } from 'shared/records';
import { sendingOf } from 'shared/sending';
import { expect, test } from 'vitest';
import { mergeEntry, noteVersion } from '#sagas/apis/record-versions';

const section = (type: string, fields: Readonly<Record<string, string>>, props = {}): DekurzSectionRecord => ({
  id: type === 'r' ? 2 : 1,
  order: 0,
  props: { type, ...props },
  value: Object.fromEntries(Object.entries(fields).map(([name, value]) => [name, { value, props: {} }])),
});
const drug = { id: 'OSPEN', schedule: '1-0-1', status: '-9', error_zp: 'Predpis bol už odoslaný' };
const answered = { ...drug, status: '1', error_zp: '', barcode: '12' };
const before = {
  ...{ id: 'one', mt: '1', patientId: 'p', type: 'examination', state: 5, time: '', summary: '' },
  data: { t: [section('t', { t: 'angína' })], r: [section('r', drug)] },
} as unknown as HrDocument;
const written = [section('t', { t: 'angína, volal do lekárne' })];

test.each([
  ['a service answers', { t: written, r: [section('r', drug, { error: 1 })] }, answered, true],
  ['it answers, and he has called the prescription unsent', { t: written, r: [section('r', { ...drug, status: '0' })] }, answered, true],
  ['it answers, and he has deleted the prescription', { t: written }, answered, false],
  ['a colleague changes the dosage', { t: written, r: [section('r', drug)] }, { ...drug, schedule: '1-1-1' }, false],
])('while the doctor writes in a closed visit %s', (_what, data, theirs, isWhole) => {
  noteVersion(before);
  const mine = { ...before, state: 0, state_: 5, data } as HrDocument;
  const merged = mergeEntry(mine, { ...before, mt: '2', state: 1, data: { ...before.data, r: [section('r', theirs)] } });
  expect(merged?.isWhole).toBe(isWhole);
  if (!isWhole) return;
  expect(merged?.taken).toMatchObject({ data: { t: written } });
  expect(merged?.taken.data?.r?.map((each) => sendingOf(each))).toEqual(['out']);
});

test('a colleague who has written another drug in place of the one that was there is not written over', () => {
  noteVersion(before);
  const other = { ...section('r', answered), id: 3 };
  const merged = mergeEntry(
    { ...before, data: { ...before.data, t: written } },
    { ...before, mt: '2', data: { ...before.data, r: [other] } },
  );
  expect(merged?.isWhole).toBe(false);
});
