/// <reference path="../types/jexl.d.ts" />
import evaluators from 'jexl';
import type { DekurzSectionRecord } from 'shared/entry-json';
import { PriceBuilder, type PriceList } from 'shared/PriceBuilder';
import { expect, test, vi } from 'vitest';
import { entry } from './store.ts';

const vv = (id: string, order: number) =>
  ({ id: order, order, props: { type: 'vv' }, value: { id: { value: id, props: { id } } } }) as DekurzSectionRecord;
const sections = [vv('62', 0), vv('4', 1)];
const visit = entry('now', { time: '2021-01-01T08:00:00Z', data: { vv: sections } });
const earlier = entry('old', { time: '2020-01-01T08:00:00Z', data: { vv: [vv('62', 0)] } });
const patient = { birthDate: '1980-05-12T10:00:00Z' };
const log = vi.fn();
const engine = (list: PriceList) => new PriceBuilder(list, null, new evaluators.Jexl(), log);
const priceOf = (prices: PriceBuilder, at: number) =>
  prices.cenaZaVykon(null, patient, false, [visit, earlier], visit, sections[at] as DekurzSectionRecord);
const none = { label: null, if: null, value: 0, _valid: false };

test('the first condition that holds gives the price of a procedure', async () => {
  const list: PriceList = {
    vykon: [{ label: 'a', if: 'vykon.kod == "62"', value: '10', calc: 'cena * 2' }],
    params: { _502: { value: 3 } },
  };
  const prices = engine(list);
  expect(await priceOf(prices, 0)).toEqual({ label: 'a', if: 'vykon.kod == "62"', value: 20, cond: list.vykon?.[0] });
  expect(await priceOf(prices, 1)).toEqual(none);
  const item = await prices.cenaZaPripocitatelnuPolozku(
    null,
    502,
    null,
    null,
    patient,
    false,
    [],
    visit,
    sections[0] as DekurzSectionRecord,
  );
  expect(item).toMatchObject({ value: 20, jc: { value: 3 } });
  const always = { vykon: [{ if: '', value: 5, calc: 'cena' }] };
  expect([(await priceOf(engine(always), 1)).value, always.vykon[0]?.if]).toEqual([5, '1']);
});

test('what is missing or wrong in a list costs no more than its own price', async () => {
  const prices = engine({ title: 'C', pacient: [{ if: '', value: 1, calc: 'cena' }], body: { 62: [], 4: [{ value: '150' }] } });
  expect(await prices.cenaZaPacienta(null, patient, false)).toEqual(none);
  expect(log).toHaveBeenCalledWith('chyba v cenníku "C" vo výraze: ""', expect.anything());
  expect([prices.bodyZaVykon('62'), prices.bodyZaVykon('4'), engine({}).bodyZaVykon('4')]).toEqual([none, { value: 150 }, undefined]);
});

test('the day of one list is none for another', async () => {
  const list = () => ({ pacient: [{ if: 'p.vek', value: 1, calc: 'p.vek + cena' }] });
  const [then, now] = [engine(list()), engine(list())];
  then.replaceParams({ kuDnu: '1.1.2020' });
  const [old, present] = await Promise.all([then, now].map((prices) => prices.cenaZaPacienta(null, patient, false)));
  expect(old?.value).toBe(40);
  expect(Number(present?.value)).toBeGreaterThan(40);
});

test('recommends what the entry lacks', async () => {
  const prices = engine({
    kontrola: [
      { label: 'full list', if: 'true', check: 'p|historia("vv")' },
      { label: 'empty list', if: 'true', check: 'p|historia("r")' },
      { label: 'done before', if: 'p|historia("vv")|ma("kod == \'62\'")', check: 'false' },
      { label: 'never done', if: 'p|historia("vv")|filter("kod == \'4\'")|posledne', check: 'false' },
    ],
  });
  expect(await prices.odporucaniaPreDekurz(null, patient, false, [visit, earlier], visit)).toEqual(['full list', 'done before']);
});
