import 'reports/query-builder.report';
import type { QueryBuilderConfig, QueryBuilderPage, QueryFilter } from 'shared/query-builder';
import { expect, onTestFinished, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';

const { initQueryBuilder, getQueryBuilderValue } = globalThis as unknown as QueryBuilderPage;
const payers = [
  { id: '24', label: 'DÔVERA' },
  { id: '25', label: 'VšZP' },
];
const filters: readonly QueryFilter[] = [
  { id: 'dates', label: 'Ošetrení', type: 'date', operators: ['between'] },
  { id: 'billTo', label: 'Plátca', operators: ['in'], values: payers, allowEmpty: true },
  { id: 'state', label: 'Stav', values: [{ id: '', label: 'všetky' }, { id: 0, label: 'otvorené' }], allowEmpty: true }, // biome-ignore format: a line each
  { id: 'rc', label: 'RČ', allowEmpty: true },
  { id: 'age', label: 'Vek', type: 'integer', allowEmpty: true },
  { id: 'dg', label: 'Diagnózy', operators: ['in'], allowEmpty: true },
  { id: 'not', label: 'Okrem', operators: ['in'], allowEmpty: true },
];
const dates = { id: 'dates', field: 'dates', operator: 'between', type: 'date', value: ['2026-11-30', '2026-12-30'] } as const;
const config: QueryBuilderConfig = { filters, rules: [dates], defaultRules: [dates], version: 2 };
const field = (name: string) => page.getByLabelText(name, { exact: true });

test('what is filled in must all hold, what is left out asks for nothing, and the builder opens with it again', async () => {
  initQueryBuilder(config);
  expect(getQueryBuilderValue()).toMatchObject({ version: 2, rules: { condition: 'AND', rules: [dates] } });
  await userEvent.fill(field('Ošetrení od'), '1.12.26');
  await userEvent.click(field('VšZP'));
  await userEvent.selectOptions(field('Stav'), 'otvorené');
  await userEvent.fill(field('RČ'), "O'Hara");
  await userEvent.fill(field('Vek'), '40');
  await userEvent.fill(field('Diagnózy'), 'I10, E78,');
  await userEvent.fill(field('Okrem'), ' ,');
  const query = getQueryBuilderValue();
  expect(query?.rules.rules.map(({ id, value }) => [id, value])).toEqual([
    ['dates', ['2026-12-01', '2026-12-30']],
    ['billTo', ['25']],
    ['state', 0],
    ['rc', "O'Hara"],
    ['age', 40],
    ['dg', ['I10', 'E78']],
  ]);
  expect(query?.sql.sql).toBe(
    `dates BETWEEN '2026-12-01' AND '2026-12-30' AND billTo IN ('25') AND state = 0 AND rc = 'O''Hara' AND age = 40 AND dg IN ('I10', 'E78')`,
  );
  initQueryBuilder({ ...config, rules: query?.rules });
  expect(getQueryBuilderValue()).toEqual(query);
  await userEvent.click(page.getByText('Predvolené hodnoty'));
  expect(getQueryBuilderValue()?.rules.rules).toEqual([dates]);
});

test.each([
  ['1.12.', '31.12.', ['2026-12-01', '2026-12-31']],
  ['28.12.', '3.1.', ['2026-12-28', '2027-01-03']],
  ['1.1.', '31.1.', ['2027-01-01', '2027-01-31']],
])('in January a period from %s to %s is the one that is meant', async (from, until, expected) => {
  vi.setSystemTime('2027-01-04T09:00');
  onTestFinished(() => void vi.useRealTimers());
  initQueryBuilder({ ...config, rules: [] });
  await userEvent.fill(field('Ošetrení od'), from);
  await userEvent.fill(field('Ošetrení do'), until);
  expect(getQueryBuilderValue()?.rules.rules[0]?.value).toEqual(expected);
});

test.each([
  ['Ošetrení do', '', 'Povinný údaj.'],
  ['Ošetrení od', '31.2.2026', 'Nesprávny dátum.'],
  ['Vek', '4,5', 'Nesprávne číslo.'],
])('there is no query while the user has still to mend something: %s', async (name, text, problem) => {
  initQueryBuilder(config);
  await userEvent.fill(field(name), text);
  expect(getQueryBuilderValue()).toBeUndefined();
  await expect.element(page.getByText(problem)).toBeVisible();
  await expect.element(field(name)).toHaveFocus();
});
