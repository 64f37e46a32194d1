import { measureInPage } from './in-page.ts';
import type { Times } from './templates.page.ts';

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

export const rows = [
  row('a template with twenty markers over 1,000 entries', '300 ms', 'template', 'byHand', 'counting by hand'),
  row('F4 with the conditions of 300 templates, 1,000 entries', '100 ms', 'offers', 'constants', 'asking nothing'),
];
