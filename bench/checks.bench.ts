import { HrHelper } from 'shared/hr-helper';
import type { ValidationContext } from 'shared/hrval/validator';
import * as summaryUtils from 'shared/summary-utils';
import { getValidationPlan } from 'shared/validation-plan';
import { entryOf } from './entries.ts';
import type { BenchRow } from './run.ts';
import { median } from './timing.ts';

const SECTIONS = 60;
const ENTRIES = 1000;
const GENERAL_PRACTICE = '020';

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
