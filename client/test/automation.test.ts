import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { automationRuns, automationStart, automationStop } from '../libs/automation-helper.ts';
import { logTimeEnd, logTimeReset, logTimeStart, logTimeState, printLogTimeSummary, qvTracingMessage } from '../libs/dev-tools.ts';
import { createPageStore } from '../libs/page-store.ts';
import type { Action } from '../reducers/slice.ts';

let put: Action[];
beforeEach(() => {
  vi.useFakeTimers();
  for (const method of ['info', 'debug', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
  const { store } = createPageStore();
  put = [];
  const { dispatch } = store;
  vi.spyOn(store, 'dispatch').mockImplementation(((action: Action) => put.push(action) && dispatch(action)) as never);
});
afterEach(() => {
  if (automationRuns()) automationStop();
  vi.useRealTimers();
});

const messages = () => put.filter(({ type }) => type === 'RED_ADD_UI_MESSAGE').map(({ payload }) => payload as Record<string, string>);

test('a timed step is summed up by its median, and its longest run tells what it worked on', () => {
  const run = (key: string, time: number) => {
    logTimeStart(key, { time });
    vi.advanceTimersByTime(time);
    logTimeEnd(key);
  };
  run('off', 10);
  expect(logTimeState()).toBeUndefined();
  logTimeReset(true);
  for (const time of [10, 30, 20]) run('odd', time);
  for (const time of [10, 20, 30, 40]) run('even', time);
  logTimeEnd('never started');
  expect(logTimeState()).toEqual({ odd: [10, 30, 20], even: [10, 20, 30, 40] });
  printLogTimeSummary();
  const cells =
    messages()[0]
      ?.html?.split('\n')
      .map((line) => line.split('|').map((cell) => cell.trim())) ?? [];
  expect(cells.slice(2).map((row) => row.slice(1, 5))).toEqual([
    ['4', '100', '25', '40'],
    ['3', '60', '20', '30'],
  ]);
  const started = qvTracingMessage({ text: 'prvá' });
  vi.advanceTimersByTime(70);
  qvTracingMessage({ text: '<druhá>' }, undefined, started);
  expect(messages().slice(1)).toMatchObject([{ text: '<pre>#0\nprvá</pre>' }, { text: '<pre>#1 in [70ms]\n&lt;druhá&gt;</pre>' }]);
});

test('a plan works until its time is over or somebody starts one again; one that has nothing to work on never begins', async () => {
  void automationStart('test');
  await vi.advanceTimersByTimeAsync(10_000);
  const asked = () => put.filter(({ type }) => type === 'SAGA_META_ACTION').length;
  const before = asked();
  expect(before).toBeGreaterThan(15);
  await automationStart('x');
  await vi.advanceTimersByTimeAsync(10_000);
  expect([automationRuns(), asked()]).toEqual([false, before]);

  void automationStart('test');
  await vi.advanceTimersByTimeAsync(61_000);
  expect(automationRuns()).toBe(false);

  for (const plan of ['appo-create', 'toString']) {
    await automationStart(plan);
    expect(automationRuns()).toBe(false);
  }
  expect(console.error).toHaveBeenCalledWith("plan 'toString' is undefined");
});
