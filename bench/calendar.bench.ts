import type { Times } from './calendar.page.ts';
import { measureInPage } from './in-page.ts';

let times: Promise<Times> | undefined;
const measured = () => {
  times ??= measureInPage<Times>('calendar.page.ts');
  return times;
};
const row = (name: string, goal: string, which: 'week' | 'changed') => ({
  name,
  goal,
  async run() {
    const all = await measured();
    return { value: `${all[which].toFixed(0)} ms`, baseline: `${all.text.toFixed(0)} ms the same HTML set as text` };
  },
});

export const rows = [
  row('calendar, the next week with 300 appointments', '200 ms', 'week'),
  row('calendar of 300 appointments, one changed', '50 ms', 'changed'),
];
