import { measureInPage } from './in-page.ts';
import type { Times } from './waiting-room.page.ts';

export const rows = [
  {
    name: 'waiting room of 60 patients, a change arrives',
    goal: '16 ms',
    async run() {
      const { changed, text } = await measureInPage<Times>('waiting-room.page.ts');
      return { value: `${changed.toFixed(1)} ms`, baseline: `${text.toFixed(1)} ms the same HTML set as text` };
    },
  },
];
