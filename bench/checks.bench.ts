import type { DekurzJSON } from 'shared/entry-json';
import { HrHelper } from 'shared/hr-helper';
import type { ValidationContext } from 'shared/hrval/validator';
import type { HrDocument } from 'shared/records';
import * as summaryUtils from 'shared/summary-utils';
import { getValidationPlan } from 'shared/validation-plan';
import type { BenchRow } from './run.ts';
import { median } from './timing.ts';

const SECTIONS = 60;
const ENTRIES = 1000;
const GENERAL_PRACTICE = '020';

const field = (value: string, props = {}) => ({ value, props });
const kinds = {
  vd: { id: field('[I10.90] Esenciálna hypertenzia', { id: 'I10.90' }) },
  vv: { id: field('[1] Konzultácia', { id: '1' }), count: field('1') },
  r: { id: field('[12345] PARALEN 500 tbl 24x500 mg', { id: 12345, idAtc: 'N02BE01' }), schedule: field('1-0-1'), qty: field('2') },
  t: { t: field('Pacient udáva bolesť hlavy. '.repeat(20)) },
};

function entryOf(id: number, sections: number): HrDocument {
  const data: DekurzJSON = {};
  const names = Object.keys(kinds) as (keyof typeof kinds)[];
  for (let order = 0; order < sections; order++) {
    const type = names[order % names.length] ?? 't';
    data[type] = [...(data[type] ?? []), { id: order + 1, order, props: { type }, value: kinds[type] }];
  }
  const time = new Date(Date.now() - id * 86_400_000).toISOString();
  const owner = { ownerId: 'A12345020@P1', code: '7551014444', billTo: '25', patientId: 'p', u: 'doktor' };
  return { id: `e${id}`, state: 0, time, type: 'examination', summary: '', ...owner, data };
}

async function measure(): Promise<{ readonly checks: number; readonly copy: number; readonly found: number }> {
  const entries = Array.from({ length: ENTRIES }, (_, day) => entryOf(day, day === 0 ? SECTIONS : 5));
  const [entry = entryOf(0, SECTIONS)] = entries;
  const info = { code: 'A12345020', specialization: GENERAL_PRACTICE, name: 'Doktor', pzs: {}, config: {} };
  const context = {
    ...summaryUtils,
    selCurrentUserIdentity: () => ({ roles: [], info }),
    selCurrentPatientSessionsItems: () => Object.fromEntries(entries.map((each) => [each.id, each])),
    selCurrentPatientSummary: () => undefined,
  } as unknown as ValidationContext;
  const plan = getValidationPlan(GENERAL_PRACTICE, entry.type);
  const checks: number[] = [];
  const copies: number[] = [];
  let found = 0;
  for (let run = 0; run < 40; run++) {
    const started = performance.now();
    const helper = new HrHelper(entry);
    const patient = { billTo: '25', code: '7551014444' };
    const outcomes = await Promise.allSettled(plan.map(({ f, opts = {} }) => f(patient, entry, helper, undefined, entries, opts, context)));
    const checked = performance.now();
    structuredClone(entry);
    checks.push(checked - started);
    copies.push(performance.now() - checked);
    found = outcomes.filter(({ status }) => status === 'rejected').length;
  }
  return { checks: median(checks), copy: median(copies), found };
}

export const rows: readonly BenchRow[] = [
  {
    name: `the checks of an entry of ${SECTIONS} sections, beside ${ENTRIES} others`,
    goal: '20 ms',
    async run() {
      const { checks, copy, found } = await measure();
      return { value: `${checks.toFixed(1)} ms (${found} find something)`, baseline: `${copy.toFixed(1)} ms copying the entry` };
    },
  },
];
