import { measureInPage } from './in-page.ts';
import type { Times } from './prints.page.ts';

export const rows = [
  {
    name: 'choosing among all prints for one more letter, for an entry of 60 sections',
    goal: '10 ms',
    async run() {
      const { search, copy } = await measureInPage<Times>('prints.page.ts');
      return { value: `${search.toFixed(1)} ms`, baseline: `${copy.toFixed(1)} ms copying the entry` };
    },
  },
];
