import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { RenderAnswer } from '#workers/json-to-dekurz';

/** Workers that never answer. */
const started: { onerror?: (event: { message: string }) => void; terminate: () => void; postMessage: (text: string) => void }[] = [];

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal(
    'Worker',
    class {
      terminate = vi.fn();
      postMessage = vi.fn();
      constructor() {
        started.push(this);
      }
    },
  );
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('what a worker that stopped, or hangs, leaves undone is answered as failed, and the next task has a new worker', async () => {
  const { addResponseListener, dispatchTask } = await import('#libs/worker-helpers');
  const answers: RenderAnswer[] = [];
  addResponseListener('test', (answer) => answers.push(answer));
  const send = (refId: string) => dispatchTask('json2html', { refId, type: 'examination', json: {}, rep: true });

  send('1');
  send('2');
  started[0]?.onerror?.({ message: 'out of memory' });
  const failed = { _type: 'json2html', type: 'examination', rep: true };
  expect(answers.splice(0)).toEqual(['1', '2'].map((refId) => ({ ...failed, refId, error: 'out of memory' })));

  send('3');
  vi.advanceTimersByTime(20_000);
  send('4');
  expect(answers).toEqual([]);
  vi.advanceTimersByTime(10_000);
  expect(answers.map(({ refId, error }) => [refId, typeof error])).toEqual([
    ['3', 'string'],
    ['4', 'string'],
  ]);
  expect(started).toHaveLength(2);
  expect(started[1]?.terminate).toHaveBeenCalledOnce();
});
