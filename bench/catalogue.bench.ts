import type { Times } from './catalogue.page.ts';
import { measureInPage } from './in-page.ts';

export const rows = [
  {
    name: 'all 155 section types made for an editor',
    goal: '5 ms',
    async run() {
      const { build, copy } = await measureInPage<Times>('catalogue.page.ts');
      return { value: `${build.toFixed(1)} ms`, baseline: `${copy.toFixed(1)} ms copying them` };
    },
  },
];
