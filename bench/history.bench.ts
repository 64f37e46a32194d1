import type { Times } from './history.page.ts';
import { measureInPage } from './in-page.ts';

const show = (time: number) => `${time.toFixed(0)} ms`;
let times: Promise<Times> | undefined;
const measured = () => {
  times ??= measureInPage<Times>('history.page.ts');
  return times;
};

export const rows = [
  {
    name: 'history of 1,000 entries, first screen after the data arrived',
    goal: '150 ms',
    async run() {
      const { shown, text } = await measured();
      return { value: show(shown), baseline: `${show(text)} the same HTML set as text` };
    },
  },
  {
    name: 'history of 1,000 entries, one entry changed',
    goal: '5 ms',
    async run() {
      const { changed, text } = await measured();
      return { value: `${changed.toFixed(1)} ms`, baseline: `${show(text)} the same HTML set as text` };
    },
  },
  {
    name: 'history of 1,000 entries, all expanded, another mask',
    goal: '150 ms',
    async run() {
      const { masked, text } = await measured();
      return { value: show(masked), baseline: `${show(text)} the headers alone set as text` };
    },
  },
];
