import { escapeHtml } from 'shared/escape-html';
import type { UiMessage } from 'shared/md';
import { qvDispatchUiMessage } from '#libs/window-functions';

// What developers measure the page with. They reach all of it in the console as `x`; builds for use are without it.

interface Start {
  readonly timestamp: number;
  readonly data?: unknown;
}
interface Longest {
  readonly key: string;
  readonly data: unknown;
  readonly duration: number;
}

let isTiming = false;
const started = new Map<string, Start>();
const durations = new Map<string, number[]>();
const longest = new Map<string, Longest>();

export const logTimeSetState = (on: boolean): void => {
  isTiming = on;
};

export function logTimeReset(on?: boolean): void {
  console.info('logTimeReset', on);
  for (const times of [started, durations, longest]) times.clear();
  if (on !== undefined) logTimeSetState(on);
}

export const logTimeState = () => (isTiming ? Object.fromEntries(durations) : undefined);

export function logTimeStart(key: string, data?: unknown): void {
  if (isTiming) started.set(key, { timestamp: Date.now(), data });
}

export function logTimeEnd(key: string, print = false): void {
  const start = isTiming && started.get(key);
  if (!start) return;
  const duration = Math.abs(Date.now() - start.timestamp);
  if (print) console.info(key, duration);
  const all = [...(durations.get(key) ?? []), duration];
  durations.set(key, all);
  if (duration === Math.max(...all)) longest.set(key, { key, data: start.data, duration });
}

export const logTimeEndPrint = (key: string): void => logTimeEnd(key, true);

const marks = new Map<string, number>();

/** Writes the time since the last call with this key. */
export function trackTime(key: string, label = 'start'): void {
  const [now, before] = [performance.now(), marks.get(key)];
  if (before !== undefined) console.info(key, '::', label, Math.round((now - before) / 100));
  marks.set(key, now);
}

const WIDTH = 15;
const line = (cells: readonly unknown[]) => cells.map((cell) => String(cell).slice(0, WIDTH).padEnd(WIDTH)).join(' | ');

/** Records as lines of text under the names of their members. */
const tableOf = (data: object): readonly string[] => {
  const rows = (Array.isArray(data) ? data : [data]) as readonly object[];
  return [line(Object.keys(rows[0] ?? {})), ...rows.map((row) => line(Object.values(row).map((cell) => JSON.stringify(cell))))];
};
const asBlock = (lines: readonly string[]) => `<pre>${escapeHtml(lines.join('\n'))}</pre>`;

function median(values: readonly number[]): number {
  const sorted = values.toSorted((one, other) => one - other);
  const middle = sorted.length / 2;
  return ((sorted[Math.ceil(middle) - 1] ?? 0) + (sorted[Math.floor(middle)] ?? 0)) / 2;
}

export function printLogTimeSummary(): void {
  if (!isTiming) return;
  console.info('logTimeSummary:');
  const rows = [...durations]
    .sort(([one], [other]) => (one < other ? -1 : 1))
    .map(([key, all]) => {
      const total = all.reduce((sum, each) => sum + each, 0);
      return [key, all.length, total, Math.round(median(all)), Math.max(...all), JSON.stringify(longest.get(key))];
    });
  const head = ['key', 'count', 'total (ms)', 'median (ms)', 'max (ms)', 'data for max'];
  const text = 'automation finished. see automation results...';
  qvDispatchUiMessage({ text, html: asBlock(tableOf([head, ...rows])), severity: 1, tiny: true });
}

let traced = 0;

/** Shows a numbered message. Given the answer of an earlier call, it says how long ago that was. */
export function qvTracingMessage(message: UiMessage, data?: object, startedAt?: number): number | undefined {
  if (!isTiming) return undefined;
  const number = startedAt === undefined ? `#${traced++}` : `#${traced} in [${Date.now() - startedAt}ms]`;
  const lines = [number, ...(typeof message.text === 'string' ? [message.text] : []), ...(data ? ['-'.repeat(19), ...tableOf(data)] : [])];
  const html = data && { html: escapeHtml(JSON.stringify(data)) };
  qvDispatchUiMessage({ ...message, text: asBlock(lines), ...html, processId: 'trace', tiny: true });
  return Date.now();
}

/** Logs in with what the browser has been told to keep for this page. */
export async function autoLogin(page?: { login(email: string, password: string): Promise<unknown> }): Promise<void> {
  const kept = { password: true, mediation: 'silent' } as CredentialRequestOptions;
  const given = await navigator.credentials?.get(kept).catch(() => null); // not every browser keeps any
  const saved = given as { readonly id: string; readonly password?: string } | null;
  if (saved?.password) await page?.login(saved.id, saved.password);
}
