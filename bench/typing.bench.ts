import type { CDPSession, Page } from 'playwright-core';
import { measureInPage, withPage } from './in-page.ts';

const TEXT = 'pacient udava bolest hlavy a teplotu 38,5 stupna. ';
const LETTERS = 200;

interface Times {
  readonly median: number;
  readonly slow: number;
}
type Opening = 'openEntryEditor' | 'openBareElement' | 'openToolkit';

/** Time that the page's main thread has worked so far, in milliseconds. Waiting for a busy machine isn't work. */
async function worked(cdp: CDPSession): Promise<number> {
  const { metrics } = await cdp.send('Performance.getMetrics');
  return 1000 * (metrics.find(({ name }) => name === 'ThreadTime')?.value ?? 0);
}

/** Until the frame after the present work can be painted, and what was put off until then is done. */
const painted = (page: Page) => page.evaluate('new Promise((done) => requestAnimationFrame(() => setTimeout(done)))');

/** Work of the main thread for each step, less what measuring itself costs. */
async function measure(page: Page, cdp: CDPSession, step: (index: number) => Promise<unknown>): Promise<number[]> {
  const times: number[] = [];
  for (let index = 0; index < LETTERS; index++) {
    await painted(page);
    const before = await worked(cdp);
    await step(index);
    await painted(page);
    times.push((await worked(cdp)) - before);
  }
  return times.sort((a, b) => a - b);
}

async function type(page: Page, opening: Opening): Promise<Times> {
  const cdp = await page.context().newCDPSession(page);
  await cdp.send('Performance.enable');
  await page.evaluate(`bench.${opening}()`);
  const idle = (await measure(page, cdp, async () => {}))[LETTERS / 2] ?? 0;
  const times = await measure(page, cdp, (index) => page.keyboard.press(TEXT[index % TEXT.length] ?? 'a'));
  const at = (share: number) => Math.max(0, (times[Math.floor(share * LETTERS)] ?? 0) - idle);
  return { median: at(0.5), slow: at(0.95) };
}

const show = ({ median, slow }: Times) => `${median.toFixed(1)} / ${slow.toFixed(1)} ms`;

export const rows = [
  {
    name: 'a letter typed into an entry of 60 sections, median / 95 %',
    goal: 'half of a bare element',
    run: () =>
      withPage('typing.page.ts', async (page) => {
        const editor = await type(page, 'openEntryEditor');
        const bare = await type(page, 'openBareElement');
        const toolkit = await type(page, 'openToolkit');
        return { value: show(editor), baseline: `${show(bare)} bare element, ${show(toolkit)} ProseMirror` };
      }),
  },
  {
    name: 'leaving a field of the longest form in an entry of 60 sections',
    goal: '16 ms',
    run: async () => {
      const { left, moved } = await measureInPage<{ left: number; moved: number }>('forms.page.ts');
      return { value: `${left.toFixed(1)} ms`, baseline: `${moved.toFixed(1)} ms when nothing was written there` };
    },
  },
];
