import { bundle, measureInPage } from './in-page.ts';
import type { Times } from './renderers.page.ts';

/** Measured from a page, as the history sends its entries. */
const measure = async (renderer: string): Promise<Times> =>
  measureInPage('renderers.page.ts', await bundle('../client/workers/json-to-dekurz.ts'), renderer);

const perSecond = (time: number) => `${Math.round(1_000_000 / time)} entries`;
const rate = (renderer: string, name: string) => ({
  name: `entries rendered a second in the worker, ${name}`,
  goal: '1000 entries',
  async run() {
    const { rendered, joined } = await measure(renderer);
    return { value: perSecond(rendered), baseline: `${perSecond(joined)} joining the same strings` };
  },
});

export const rows = [
  rate('F0', 'as written'),
  rate('F1', 'overview'),
  {
    name: 'rendering worker ready after start',
    goal: '300 ms',
    async run() {
      const { ready, empty } = await measure('F1');
      return { value: `${ready.toFixed(0)} ms`, baseline: `${empty.toFixed(0)} ms an empty worker` };
    },
  },
];
