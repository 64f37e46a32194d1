import type { DekurzJSON, DekurzSectionRecord } from 'shared/entry-json';
import { HrHelper, markUnmark, parseEzId, SectionHelper, updateFieldValuesByFieldId } from 'shared/hr-helper';
import { expect, test } from 'vitest';

type Fields = Record<string, [value: string, props?: Record<string, unknown>]>;

const record = (id: number, order: number, fields: Fields = {}, props = {}): DekurzSectionRecord => ({
  id,
  order,
  props,
  value: Object.fromEntries(Object.entries(fields).map(([name, [value, stored = {}]]) => [name, { value, props: stored }])),
});

/** An entry of the given section codes in this order; behind ":" stands the id of the section's field "id". */
function entry(...sections: string[]) {
  const data: DekurzJSON = {};
  data._ = { tid: 9 };
  for (const [order, text] of sections.entries()) {
    const [code = '', id = ''] = text.split(':');
    data[code] = [...(data[code] ?? []), record(order + 10, order, { id: [id, { id }] })];
  }
  return { data };
}

const blocksOf = async (sections: string[], options = {}) => {
  const helper = new HrHelper(entry(...sections));
  return helper.simplyfyVdBlocks(await helper.parseVDBlocks(options)).map(({ vdKod, vvKod, polozky, idxVvEnd }) => {
    const items = (polozky as { type_: string; id: string }[]).map((item) => `${item.type_}:${item.id}`);
    return [vdKod, vvKod, items.join(), idxVvEnd];
  });
};

test.each<[string, string[], unknown[]]>([
  [
    'one diagnosis takes every procedure',
    ['vv:1', 'vd:J06.9', 'vv:2'],
    [
      ['J069', '1', '', 2],
      ['J069', '2', '', null],
    ],
  ],
  [
    'of two diagnoses each takes those behind it',
    ['vv:0', 'vd:A', 'vv:1', 'pl:x', 'vv:2', 'pl:y', 'vd:B', 'vv:3', 'h-score:s'],
    [
      ['A', '1', 'pl:x', 4],
      ['A', '2', 'pl:y', 6],
      ['B', '3', 'h-score:s', null],
    ],
  ],
  ['an empty diagnosis counts for nothing', ['vd: ', 'vv:1'], []],
  ['without procedure codes the laboratory request is an item', ['vd:A', 'z-lab:q', 'vv:'], [['A', '', 'z-lab:q', null]]],
])('%s', async (_name, sections, expected) => expect(await blocksOf(sections)).toEqual(expected));

test('a procedure may be left out or changed, and its body area is the nearest one before it', async () => {
  const helper = new HrHelper(entry('oblast:0', 'vd:A', 'oblast:1', 'oblast:2', 'vv:1', 'vv:2'));
  const extra = new SectionHelper('pl', record(1, 0));
  const blocks = await helper.parseVDBlocks({
    ignoredVV: (code) => code === '2',
    vvPlugin: async () => ({ pureVV: new SectionHelper('vv', record(5, 7)), pripocitatelnePolozky: [extra] }),
  });
  expect(blocks).toHaveLength(1);
  expect(blocks[0]).toMatchObject({ idxVv: 7, idxVvStart: 4, idxVvEnd: 5, polozky: [extra] });
  expect(blocks[0]?.oblast?.getIdFromField('id', 'id')).toBe('2');

  const cached = await helper.parseVDBlocks();
  expect(await helper.parseVDBlocks()).toBe(cached);
  helper.useData(entry('vd:B'));
  expect(await helper.parseVDBlocks()).toEqual([]);
});

test('sections are found, inserted, replaced and removed', () => {
  const data = entry('vd:A', 'vv:1', 'vd:B');
  const helper = new HrHelper(data);
  const [first, procedure] = helper.getSectionsByOrder() as [SectionHelper, SectionHelper];
  expect(helper.findAfter('vd', procedure)).toMatchObject({ order: 2 });
  expect([helper.findBefore('vd', first), helper.inspect('vd.1.id'), helper.inspect('r.0.id')]).toEqual([false, 'B', false]);

  helper.insertSection(1, [new SectionHelper('vv', record(0, 0)), new SectionHelper('t', record(0, 0))]);
  const codes = () => helper.getSectionsByOrder().map(({ sectionType, order }) => `${sectionType}${order}`);
  expect(codes()).toEqual(['vd0', 'vv1', 't2', 'vv3', 'vd4']);
  expect(data.data.vv?.map(({ id, order }) => [id, order])).toEqual([
    [11, 3],
    [13, 1],
  ]);
  helper.modifySection(['vd', 0], () => undefined);
  helper.modifySection(['vd', 7], () => record(1, 1));
  expect(codes()).toEqual(['vv1', 't2', 'vv3', 'vd4']);

  const empty = new HrHelper({});
  expect([empty.getMaxId(), empty.getMaxOrder(), empty.vvList, empty.totalOfRiadky]).toEqual([0, 0, [], 0]);
  empty.insertSection(undefined, new SectionHelper('t', record(0, 0)));
  expect(empty.toJson()).toEqual({ data: { t: [record(1, 0)] } });
});

test('fields tell their values, properties and ids', () => {
  const section = record(1, 0, {
    id: ['250a', { id: '250A', propCena: 0, propValue: '', value: 'old', propList_0: 'a', propList_1: 'b', idEzid: 'x1@3' }],
    ks: ['2,5'],
    empty: [''],
  });
  const helper = new SectionHelper('vv', section);
  const field = helper.getField('id');
  if (!field) throw new Error('missing');
  expect([field.getProperty('value', 1), field.getProperty('other', 1), field.getPropertyAsArray('list')]).toEqual(['', 1, ['a', 'b']]);
  expect([field.getEzId(), field.getEzId(false), parseEzId('x')]).toEqual([
    { ezId: 'x1', version: '3' },
    'x1',
    { ezId: 'x', version: null },
  ]);
  expect(helper.buildFieldValueMap(true, false, true)).toEqual({ id: '250A', ks: '2,5' });
  const values = helper.buildFieldValueMap(false, false, false, true) as { asNumber(name: string, missing?: number): number };
  expect([values.asNumber('ks'), values.asNumber('empty', 7)]).toEqual([2.5, 7]);
  expect(helper.buildFieldPropMap(['id', 'ks'])).toEqual({
    id: { id: '250A', cena: 0, value: 'old', list_0: 'a', list_1: 'b', idEzid: 'x1@3' },
  });
  expect([helper.isCommercialVV(), helper.getField('constructor'), helper.print('x')]).toEqual([true, false, '']);
});

test('an invoice is summed, and dates in an entry move together', () => {
  const line = (spolu: string, propValue?: number) => record(1, 0, { spolu: [spolu, propValue ? { propValue } : {}] });
  const helper = new HrHelper({
    time: '2026-01-31T08:00:00.000Z',
    data: { riadok: [line('12,50', 12.5), line('3,5'), line('x')], t: [record(2, 3, { text: ['31.1.2026'], other: ['31.2.2026 x'] })] },
  });
  expect(helper.totalOfRiadky).toBe(16);
  helper.timeTravel({ M: 1 });
  expect(helper.getTime()).toBe('2026-02-28T08:00:00.000Z');
  expect([helper.inspect('t.0.text'), helper.inspect('t.0.other')]).toEqual(['28.02.2026', '31.2.2026 x']);
});

test('values move into a rebuilt form, and rows of selection tables are marked', () => {
  const target = { a: [record(1, 0, { x: ['new'], y: ['stays'] })] };
  expect(updateFieldValuesByFieldId({ b: [record(3, 0, { x: ['old', { id: 1 }] })] }, target).a?.[0]?.value).toEqual({
    x: { value: 'old', props: { id: 1 } },
    y: { value: 'stays', props: {} },
  });

  const rows = () => record(1, 0, { 'bIdent-12': [''], 'bIdent-a-13': ['x', { propValue: 1 }], 'bIdent-*': ['x'], other: ['x'] });
  const marked = markUnmark([12, '*'], undefined, { 'select-a': [rows()], t: [rows()] });
  expect(Object.values(marked['select-a']?.[0]?.value ?? {}).map(({ value }) => value)).toEqual(['x', '', '', 'x']);
  expect(marked['select-a']?.[0]?.value['bIdent-a-13']?.props).toEqual({});
  expect(marked.t).toEqual([rows()]);
});
