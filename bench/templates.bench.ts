import type { DekurzSectionRecord } from 'shared/entry-json';
import { getContext, type SectionContext } from 'shared/patient-context';
import type { HrDocument } from 'shared/records';
import { measureInPage } from './in-page.ts';
import type { Times } from './templates.page.ts';
import { undisturbed } from './timing.ts';

let measured: Promise<Times> | undefined;

const row = (name: string, goal: string, value: keyof Times, baseline: keyof Times, baselineName: string) => ({
  name,
  goal,
  async run() {
    measured ??= measureInPage<Times>('templates.page.ts');
    const times = await measured;
    return { value: `${times[value].toFixed(1)} ms`, baseline: `${times[baseline].toFixed(1)} ms ${baselineName}` };
  },
});

const procedure = (id: string): DekurzSectionRecord => ({
  ...{ id: 1, order: 0, props: { type: 'vv' } },
  value: { id: { value: id, props: { id } } },
});
/** The procedure was done in the oldest entry and in the newest. */
const entries = Array.from({ length: 1000 }, (_, week) => {
  const time = new Date(Date.now() - week * 7 * 86_400_000).toISOString();
  return { id: `e${week}`, time, billTo: '25', data: { vv: [procedure(week % 999 ? '1' : '62')] } } as unknown as HrDocument;
});
const [newest] = entries;
const contextOf = (all: readonly HrDocument[]) => getContext(null, null, {}, false, all, newest, newest?.data?.vv?.[0], {});

function findEarlier(): number {
  // Nothing is known of a new list, not even its order.
  const { predchadzajuci } = contextOf([...entries]).vykon as { readonly predchadzajuci: SectionContext };
  return new Date(entries.at(-1)?.time ?? '').getFullYear() - Number(predchadzajuci.sekciaDatum?.slice(-4));
}

export const rows = [
  {
    name: 'when a procedure was done before, among 1,000 entries',
    goal: '5 ms',
    async run() {
      if (findEarlier() !== 0) throw new Error('another procedure is found');
      const unread = undisturbed(() => contextOf([...entries]));
      return { value: `${undisturbed(findEarlier).toFixed(2)} ms`, baseline: `${unread.toFixed(3)} ms when nobody asks` };
    },
  },
  row('a template with twenty markers over 1,000 entries', '300 ms', 'template', 'byHand', 'counting by hand'),
  row('F4 with the conditions of 300 templates, 1,000 entries', '100 ms', 'offers', 'constants', 'asking nothing'),
];
