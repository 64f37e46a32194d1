import { setTimeout as pause } from 'node:timers/promises';
import type { HrDocument, PatientRecord } from 'shared/records';
import { expect, test, vi } from 'vitest';
import { newFolder } from '../../../server/test/server-process.ts';
import { serStoreProcessChanges } from '../../reducers/store-changes.ts';
import { openPage, textOf } from './page.ts';
import { type Fate, startUnreliable } from './unreliable.ts';

vi.mock('../../configs/saga.ts', async (original) => {
  const { default: config } = await original<typeof import('../../configs/saga.ts')>();
  return { default: { ...config, debounce: { ...config.debounce, watchForChangesToSaveToMd: { signal: 20, timeout: 100 } } } };
});

// A run is repeated with `SAVING_SEED`, as far as time allows: requests and answers keep their own. `SAVING_STEPS` makes it longer.
const seed = Number(process.env.SAVING_SEED ?? Date.now() % 1_000_000);
const steps = Number(process.env.SAVING_STEPS ?? 80);

/** Numbers from 0 to 1, the same ones for the same seed. */
function randomNumbers(start: number): () => number {
  let state = start;
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 4_294_967_296;
  };
}

test(`whatever fails, no last edit is lost or gets into another record (seed ${seed})`, { timeout: 600_000 }, async () => {
  const random = randomNumbers(seed);
  const chance = (part: number) => random() < part;
  const oneOf = <T>(list: readonly T[]): T => list[Math.floor(random() * list.length)] as T;
  vi.spyOn(console, 'error').mockReturnValue();

  const line = await startUnreliable(newFolder());
  const page = await openPage(line.url);
  const patients = [await page.newPatient('c0'), await page.newPatient('c1'), await page.newPatient('c2')].map(({ id }) => id);

  /** The last edit of each entry, with the code of its patient, and of each patient. */
  const texts = new Map<string, { readonly text: string; readonly code: string }>();
  const comments = new Map<string, string>();
  let count = 3;

  const openCode = () => (page.patient.refKey && page.patient.values.code) || undefined;
  function write() {
    const code = openCode();
    if (!page.entry.refKey || !code) return;
    const name = page.written().split(':')[0] || `e${count++}`;
    const text = `${name}:${count++}`;
    page.write(text);
    texts.set(name, { text, code });
  }
  function comment() {
    const code = openCode();
    if (!code) return;
    comments.set(code, `${code}:${count++}`);
    page.patient.edit('comment', comments.get(code) ?? '');
  }
  function openEntry() {
    const { currentPatient, sessions } = page.state().patient;
    const keys = Object.keys(sessions[currentPatient ?? '']?.items ?? {});
    if (keys.length > 0) page.openEntry(oneOf(keys));
  }
  const openPatient = () => page.open(oneOf([...patients, null]), false, chance(0.5));
  const lots: readonly [number, () => unknown][] = [
    [40, write],
    [15, comment],
    [10, page.newEntry],
    [12, openEntry],
    [10, () => void openPatient()], // and goes on working meanwhile
    [5, openPatient],
    [2, () => page.createPatient(`c${count++}`)],
    [30, () => pause(random() * 40)],
    [1, () => void line.restart()],
  ];
  const actions = lots.flatMap(([number, act]) => Array.from({ length: number }, () => act));

  // The line is now good, now bad.
  let quality = 1;
  line.fate = async (): Promise<Fate> => {
    if (chance(0.3)) await pause(random() * 30);
    return chance(quality) ? 'answered' : oneOf(['refused', 'lost', 'unanswered'] as const);
  };
  for (let step = 0; step < steps; step++) {
    if (chance(0.1)) quality = oneOf([1, 0.7, 0.3, 0]);
    await oneOf(actions)();
  }

  line.fate = () => 'answered';
  await line.restart();
  await page.open(null, false, true);
  const isAllSaved = () => {
    page.store.dispatch(serStoreProcessChanges());
    expect(page.pending()).toEqual([]);
  };
  await vi.waitFor(isAllSaved, { timeout: 30_000, interval: 100 });

  const { id: token } = await line.server.login();
  const get = async (path: string) => (await line.server.call('GET', `/api/${path}`, { token })).body;
  const stored: { text: string; code: string }[] = [];
  for (const code of new Set([...texts.values()].map((last) => last.code).concat(...comments.keys()))) {
    const { patient }: { patient: PatientRecord } = await get(`patients/byCode?code=${code}`);
    expect(patient.comment ?? undefined).toBe(comments.get(code));
    const entries: HrDocument[] = await get(`patients/${patient.id}/hrs`);
    stored.push(...entries.map((entry) => ({ text: textOf(entry), code })));
  }
  const sorted = (list: Iterable<{ readonly text: string; readonly code: string }>) =>
    [...list].map(({ text, code }) => `${text} of ${code}`).sort();
  expect(sorted(stored)).toEqual(sorted(texts.values()));
});
