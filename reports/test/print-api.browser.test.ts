import { PrintApiDesktop } from 'reports/print-api';
import type { HostBridge } from 'shared/host';
import type { QvPrint } from 'shared/print';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import 'reports/print.css';

/** A host whose bus notes what the page sends, and through which the test answers. */
function fakeHost() {
  const sent: [event: string, payload: Record<string, unknown>][] = [];
  const listeners = new Map<string, Set<(payload: never) => void>>();
  const on = (event: string, listener: (payload: never) => void) => {
    const all = listeners.get(event) ?? new Set();
    listeners.set(event, all.add(listener));
    return () => void all.delete(listener);
  };
  const host = { windowName: 'print-1', on, bus: { on, emit: (event: string, payload: never) => sent.push([event, payload]) } };
  const tell = (event: string, payload: unknown) => {
    for (const listener of [...(listeners.get(event) ?? [])]) listener(payload as never);
  };
  return { api: new PrintApiDesktop(host as unknown as HostBridge), sent, tell };
}

const print = (given: Partial<QvPrint> = {}): QvPrint => ({ src: 'recept', printTitle: 'Recept', data: {}, autoPrint: true, ...given });
const section = (height: number) => `<section style="height:${height}px">Predpis</section>`;

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  document.body.replaceChildren();
});

test.each([
  // On half an A4 sheet a low form has room for its copy.
  ['2+', section(300), 1, 2],
  ['3+', section(300), 2, 2],
  ['2+', section(520), 2, 1],
  ['2+', section(100) + section(100), 2, 2],
  ['3', section(300), 3, 1],
  ['+', section(300), 1, 2],
  ['2 kusy', section(300), 2, 1],
  [undefined, section(300), 1, 1],
])('copies "%s" of a page print as they are meant', async (copies, html, copiesCount, forms) => {
  const { api, sent, tell } = fakeHost();
  document.body.innerHTML = html;
  api.handleAutoPrint(print({ printerProfile: { printerId: 'HP', ...(copies && { copies }) } }));
  await vi.advanceTimersByTimeAsync(2000);
  const request = { deviceName: 'HP', copiesCount, quickPrint: false, autoPrint: true, printWindowName: 'print-1' };
  expect(sent).toEqual([['qvPrintAll', request]]);
  expect(document.querySelectorAll('body > section')).toHaveLength(forms);

  // Printed once more from the menu, the page doesn't grow.
  tell('dispatch-print', { quickPrint: true });
  await vi.advanceTimersByTimeAsync(2000);
  expect(sent[1]).toEqual(['qvPrintAll', { ...request, quickPrint: true }]);
  expect(document.querySelectorAll('body > section')).toHaveLength(forms);
});

test.each([
  [{ autoprint: 'x' }, true],
  [{ autoPrint: 1 }, true],
  [{ autoprint: '', autoPrint: 1 }, false],
  [{ autoprint: 0 }, false],
  [{}, false],
])('a print set up as %o prints by itself: %s', async (data, isPrinted) => {
  const { api, sent } = fakeHost();
  const { autoPrint: _asked, ...given } = print({ data });
  api.handleAutoPrint(given);
  await vi.advanceTimersByTimeAsync(2000);
  expect(sent).toHaveLength(isPrinted ? 1 : 0);
});

test('a page prints by itself as soon as its pictures are there, and without one that never comes', async () => {
  const { api, sent } = fakeHost();
  document.body.innerHTML = '<img alt="">';
  let isThere = () => {};
  vi.spyOn(HTMLImageElement.prototype, 'decode').mockImplementation(() => new Promise((done) => (isThere = done)));
  api.handleAutoPrint(print());
  await vi.advanceTimersByTimeAsync(1000);
  expect(sent).toEqual([]);
  isThere();
  await vi.advanceTimersByTimeAsync(1);
  expect(sent).toHaveLength(1);

  api.handleAutoPrint(print());
  await vi.advanceTimersByTimeAsync(2000);
  expect(sent).toHaveLength(2);
});

test('a page in parts prints them one by one, each after the answer to its question', async () => {
  const { api, sent, tell } = fakeHost();
  const close = vi.spyOn(window, 'close').mockImplementation(() => {});
  document.body.innerHTML = `<p>A</p><div class="__print_wait __skip_empty">Otočte papier.</div><p> </p><div class="__print_wait">Vložte nový.</div><p>C</p>`;
  const shown = () => [...document.querySelectorAll('body > p:not(.__no_print)')].map(({ textContent }) => textContent);
  api.handleAutoPrint(print());
  await vi.advanceTimersByTimeAsync(2000);

  const opts = { deviceName: null, autoPrint: true, printWindowName: 'print-1' };
  const part = (partIdx: number, message: string, hasContent = true) => {
    return ['qvPrintPaged', { partIdx, partsCount: 3, message, opts: { ...opts, partInfo: { skipEmpty: true, hasContent } } }];
  };
  expect(sent.splice(0)).toEqual([part(1, 'Otočte papier.')]);
  expect(shown()).toEqual(['A']);
  // An answer that comes twice moves on by one part only.
  for (const _ of [1, 2]) tell('ui-print-wait-next', { partIdx: 1, partsCount: 3, opts });
  expect(sent.splice(0)).toEqual([part(2, 'Vložte nový.', false)]);
  tell('ui-print-wait-next', { partIdx: 2, partsCount: 3, opts });
  expect(sent.splice(0)).toEqual([part(3, '')]);
  expect(shown()).toEqual(['C']);
  expect(close).not.toHaveBeenCalled();
  tell('ui-print-wait-next', { partIdx: 3, partsCount: 3, opts });
  expect(close).toHaveBeenCalledOnce();
  expect(sent).toEqual([]);
});

test('who stops after the first part gets no second one', async () => {
  const { api, sent, tell } = fakeHost();
  const close = vi.spyOn(window, 'close').mockImplementation(() => {});
  document.body.innerHTML = '<p>A</p><div class="__print_wait">Otočte papier.</div><p>B</p>';
  api.handleAutoPrint(print());
  await vi.advanceTimersByTimeAsync(2000);
  tell('ui-print-wait-next', { partIdx: 1, partsCount: 2, opts: {}, cancel: true });
  expect(sent).toHaveLength(1);
  expect(close).toHaveBeenCalledOnce();
});

test('each question gets its own answer, whatever other windows are told', async () => {
  const { api, sent, tell } = fakeHost();
  const [first, second] = [api.qvFetchPatient('p1'), api.qvFetchPatient('p2')];
  const [one, two] = sent.map(([, { requestId }]) => requestId);
  tell('re:qvFetchPatient', { requestId: 'of another window', data: { patient: { id: 'p9' } } });
  tell('re:qvFetchPatient', { requestId: two, data: { patient: { id: 'p2' } } });
  tell('re:qvFetchPatient', { requestId: one, data: { patient: { id: 'p1' } } });
  expect([await first, await second]).toEqual([{ patient: { id: 'p1' } }, { patient: { id: 'p2' } }]);

  const late = expect(api.qvGridRowDetails({}, 7)).rejects.toThrow('Príliš dlhá doba spracovania');
  await vi.advanceTimersByTimeAsync(30_000);
  await late;
});
