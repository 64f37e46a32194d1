import type { Times } from './entry-documents.page.ts';
import { measureInPage } from './in-page.ts';

/** Measured in a page, where the editor turns entries over at every save and opening. */
let measured: Promise<Times> | undefined;

const row = (name: string, goal: string, value: keyof Times, baseline: keyof Times, baselineName: string) => ({
  name,
  goal,
  async run() {
    measured ??= measureInPage<Times>('entry-documents.page.ts');
    const times = await measured;
    return { value: `${times[value].toFixed(1)} ms`, baseline: `${times[baseline].toFixed(1)} ms ${baselineName}` };
  },
});

export const rows = [
  row('entry of 60 sections (150 KB), JSON to HTML', '10 ms', 'toHtml', 'join', 'joining the same sections'),
  row('the same entry, HTML to JSON', '20 ms', 'toJson', 'parse', 'parsing alone'),
  row('cleaning its texts as the editor writes them', '5 ms', 'cleanOwn', 'scan', 'reading each character'),
  row('cleaning 150 KB of foreign markup', '40 ms', 'cleanForeign', 'parse', 'parsing alone'),
];
