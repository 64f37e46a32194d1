import { measureInPage } from './in-page.ts';
import type { Times } from './search.page.ts';

let times: Promise<Times> | undefined;
const row = (name: string, goal: string, pick: (times: Times) => number) => ({
  name,
  goal,
  async run() {
    times ??= measureInPage<Times>('search.page.ts');
    const measured = await times;
    return { value: `${pick(measured).toFixed(1)} ms`, baseline: `${measured.text.toFixed(1)} ms the same HTML set as text` };
  },
});

export const rows = [
  row('search bar, 500 results shown after the answer', '100 ms', ({ shown }) => shown),
  row('search bar, one result further among 500', '5 ms', ({ moved }) => moved),
];
