import type { DekurzJSON } from 'shared/entry-json';
import { afterEach, expect, test, vi } from 'vitest';
import { JSONToDekurz0, JSONToDekurz1, JSONToDekurz2 } from 'zavuvavez/dekurz-renderers';
import { getVeskSections, getVeskSectionsForHrType } from 'zavuvavez/vesk-setup';
import { addResponseListener, dispatchTask, emulateTaskResponse } from '#libs/worker-helpers';
import type { RenderAnswer, RenderTask } from '#workers/json-to-dekurz';
import { storedEntry } from '../../zavuvavez/test/stored-entries.ts';

const answers: RenderAnswer[] = [];
const stop = addResponseListener('json2html', (answer) => answers.push(answer));
afterEach(() => {
  answers.length = 0;
});

const send = (refId: string, json: unknown, more: Partial<RenderTask> = {}): void =>
  dispatchTask('json2html', { refId, type: 'examination', json: json as DekurzJSON, ...more });

/** The next answers, in the order in which they came. */
const next = (count: number): Promise<readonly RenderAnswer[]> =>
  vi.waitUntil(() => answers.length >= count && answers, { timeout: 90_000, interval: 5 });

test('page and worker render every type of section to the same HTML, in each of the three ways', async () => {
  const expected: string[] = [];
  for (const type of ['examination', 'accounting-document', 'memo']) {
    const sections = getVeskSectionsForHrType(type);
    for (let first = 0; first < sections.length; first += 5) {
      // Each entry holds five types several times, with different values.
      const json = storedEntry(first + 1, sections.slice(first, first + 5), 50);
      for (const [index, render] of [JSONToDekurz0, JSONToDekurz1, JSONToDekurz2].entries()) {
        send('hr-1', json, { type, renderer: `F${index}` });
        expected.push(render(json, sections));
      }
    }
  }
  const rendered = await next(expected.length);
  // Section by section, so that a report names the one that differs.
  const parts = (html: unknown) => String(html).split('</section>');
  expect(rendered.flatMap(({ res }) => parts(res))).toEqual(expected.flatMap(parts));
  const shown = new Set(expected.flatMap((html) => [...html.matchAll(/ data-type="([^"]*)"/g)].map(([, code]) => code)));
  expect(getVeskSections().flatMap(({ code }) => (shown.has(code) ? [] : code))).toEqual([]);
}, 120_000);

test('an answer repeats its task; codes of no renderer show the entry as it was written', async () => {
  const json = { r: [{ id: 1, order: 0, props: { type: 'r' }, value: { id: { value: 'PARALEN', props: {} } } }] };
  const report = { rep: true, idx: 'rAmend', mt: '2026-03-05T10:00:00.000Z', target: 'opravné' };
  const codes = ['F', 'F9', '', 1 as unknown as string, undefined];
  send('7', json, { renderer: 'F2', ...report });
  for (const renderer of codes) send('7', json, renderer === undefined ? {} : { renderer });
  const [chips, ...others] = await next(1 + codes.length);
  expect(chips).toEqual({ _type: 'json2html', refId: '7', type: 'examination', renderer: 'F2', ...report, res: JSONToDekurz2(json) });
  expect(others.map(({ res }) => res)).toEqual(codes.map(() => JSONToDekurz0(json)));
});

test('an entry that can not be rendered is answered too, and the next one is rendered', async () => {
  send('bad', { s: 5 }, { renderer: 'F1' });
  send('empty', undefined, { renderer: 'F1' });
  const [bad, empty] = await next(2);
  expect(bad).toEqual({ _type: 'json2html', refId: 'bad', type: 'examination', renderer: 'F1', error: expect.stringContaining('Error') });
  expect(empty).toMatchObject({ refId: 'empty', res: '' });
});

test('everyone who listens gets every answer until released, whatever another listener does', async () => {
  const failures: unknown[] = [];
  const catchFailure = (event: ErrorEvent) => {
    event.preventDefault();
    failures.push(event.error);
  };
  addEventListener('error', catchFailure);
  const heard: string[] = [];
  const releaseFailing = addResponseListener('memo', () => {
    throw new Error('own fault');
  });
  const release = addResponseListener('memo', ({ refId }) => {
    heard.push(refId ?? '');
    release();
  });
  emulateTaskResponse('json2html', { refId: 'first', res: false });
  expect([answers, heard, failures]).toEqual([[{ _type: 'json2html', refId: 'first', res: false }], ['first'], [expect.any(Error)]]);
  releaseFailing();
  send('second', {});
  await next(2);
  expect([heard, failures]).toHaveLength(2);
  expect(heard).toEqual(['first']);
  removeEventListener('error', catchFailure);
  stop();
});
