import { build } from 'esbuild';
import { chromium } from 'playwright-core';
import { findBrowser } from '../modules/shell/find-browser.mjs';
import type { Times } from './entry-documents.page.ts';

/** Measured in a page, where the editor turns entries over at every save and opening. */
let measured: Promise<Times> | undefined;

async function measure(): Promise<Times> {
  const bundle = await build({
    entryPoints: [`${import.meta.dirname}/entry-documents.page.ts`],
    bundle: true,
    write: false,
    format: 'iife',
    globalName: 'bench',
    logLevel: 'error',
  });
  const browser = await chromium.launch({ executablePath: findBrowser() ?? 'chromium' });
  try {
    const page = await browser.newPage();
    await page.addScriptTag({ content: bundle.outputFiles[0]?.text ?? '' });
    return await page.evaluate<Times>('bench.measure()');
  } finally {
    await browser.close();
  }
}

const row = (name: string, goal: string, value: keyof Times, baseline: keyof Times, baselineName: string) => ({
  name,
  goal,
  async run() {
    measured ??= measure();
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
