import type { DekurzJSON, DekurzSectionRecord } from 'shared/entry-json';
import { expect, test } from 'vitest';
import { registerCatalogue } from 'zavuvavez/catalogue';
import { Field, FieldN } from 'zavuvavez/fields';
import { Section } from 'zavuvavez/sections';
import { aSession } from '../reducers/a-session.ts';
import { redSetAppointmentTypes } from '../reducers/appointments.ts';
import { loggedIn, reduce } from './store.ts';

const kept = [
  new Section('t', 'Text', '', [new Field('text').setDefault('nič')]),
  new Section('xr', 'Storno', '', [new Field('barcode'), new Field('status').dontCopy()]).dontCopyProps(['sent']).addRef('objId'),
  new Section('obj', 'Objednanie', '', [
    new Field('type').setDefault((field) => String((field.getAppData('appointmentTypes')() as unknown[]).length)),
    new FieldN('duration'),
    new Field('text'),
  ]),
  new Section('vl', 'Lístok', '', [new Field('platnost').holds('validity').setDefault('rok'), new Field('rep').dontCopy().setDefault('1')]),
];
registerCatalogue(() => kept);

const empty: { readonly data: DekurzJSON } = { data: {} };

const section = (id: number, order: number, type = 't', value: DekurzSectionRecord['value'] = {}): DekurzSectionRecord => ({
  id,
  order,
  props: { type },
  value,
});
const valuesOf = (records: readonly DekurzSectionRecord[] = []) =>
  records.map(({ id, order, value }) => [id, order, ...Object.values(value).map((field) => field.value)]);

test('sections go behind all others, under ids of their own; the entry in the store is left alone', () => {
  const entry = Object.freeze({ summary: 's', data: Object.freeze({ t: [section(7, 1), section(2, 3)] }) });
  const changed = aSession.appendSectionByCode(entry, ['t', 'gone']);
  expect(valuesOf(changed.data.t)).toEqual([
    [7, 1],
    [2, 3],
    [8, 4, 'nič'],
  ]);
  expect(changed.summary).toBe('s');
  expect(valuesOf(aSession.appendSectionsJson(empty, [section(5, 5), section(5, 5)]).data.t)).toEqual([
    [0, 0],
    [1, 1],
  ]);
});

test('a new section keeps what it begins with, as until when it holds', () => {
  expect(valuesOf(aSession.appendSectionByCode(empty, 'vl').data.vl)).toEqual([[0, 0, 'rok', '1']]);
});

test('a cancellation carries the barcode, and nothing that must not be copied', () => {
  const once = aSession.appendXR(empty, ['111', { barcode: '222', opakovany: true }]);
  const { data } = aSession.appendXR(once, ['111']); // chosen twice, it is withdrawn once
  expect(data.xr?.map(({ value }) => [value.barcode?.value, value.barcode?.props.propOpakovany])).toEqual([
    ['111', undefined],
    ['222', true],
  ]);
  const status = { value: '1', props: { a: 1 } };
  const copied = aSession.appendSectionFromData(empty, section(0, 0, 'xr', { status, barcode: { value: '3', props: {} } }));
  expect(copied.data.xr?.[0]?.value).toEqual({ status: { value: '', props: {} }, barcode: { value: '3', props: {} } });
  const sent = { ...section(0, 0, 'xr'), props: { type: 'xr', sent: true, objId: 'a', priority: 20 } };
  expect(aSession.appendSectionFromData(empty, sent).data.xr?.[0]?.props).toEqual({
    type: 'xr',
    priority: 20,
    objId: expect.not.stringMatching(/^a$/),
  });
});

test('an appointment is recorded with its length; its section knows the types of the practice', () => {
  const state = reduce(
    loggedIn(),
    redSetAppointmentTypes([
      { id: 'O', label: 'O' },
      { id: 'bg', label: 'B', display: 100 },
    ]),
  );
  const appointment = { start: new Date(2026, 0, 5, 10), end: new Date(2026, 0, 5, 10, 20), description: 'kontrola' };
  expect(valuesOf(aSession.appendObj(empty, appointment, state).data.obj)).toEqual([[0, 0, '1', '20', 'kontrola']]);
});

test('a recommendation goes to the drugs that are named below it, up to the next one', () => {
  const drug = (id: number, code: string) => section(id, id, 'r', { id: { value: 'liek', props: { id: code } } });
  const by = (order: number, value: string) => section(order, order, 'odporucanie', { recommendedBy: { value, props: {} } });
  const item = (order: number, sectionId: string, valueId: string) => ({
    ...section(order, order),
    props: { type: 'polozka', sectionCode: 'r', sectionId, valueId },
  });
  const answer = { odporucanie: [by(0, 'MUDr. X'), by(2, 'MUDr. Y')], polozka: [item(1, '2', 'B'), item(3, '3', 'C')] };
  const { data } = aSession.updateRecommendation({ data: { r: [drug(1, 'A'), drug(2, 'B'), drug(3, 'C')] } }, answer);
  expect(data.r?.map(({ value }) => value.recommendedBy?.value)).toEqual([undefined, 'MUDr. X', 'MUDr. Y']);
});
