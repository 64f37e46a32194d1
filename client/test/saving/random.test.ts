import { setTimeout as pause } from 'node:timers/promises';
import { isTempPatientId } from 'shared/cleverData';
import type { HrDocument, PatientRecord } from 'shared/records';
import { expect, test, vi } from 'vitest';
import { newFolder } from '../../../server/test/server-process.ts';
import { randomFrom } from '../../../shared/test/random.ts';
import { serStoreProcessChanges } from '../../reducers/store-changes.ts';
import { saveRecord } from '../../sagas/store-changes-saga.ts';
import { openPractice } from './practice.ts';
import { textOf } from './texts.ts';
import { type Fate, startCrashing } from './unreliable.ts';

vi.mock('../../configs/saga.ts', async (original) => {
  const { default: config } = await original<typeof import('../../configs/saga.ts')>();
  return { default: { ...config, debounce: { ...config.debounce, watchForChangesToSaveToMd: { signal: 20, timeout: 100 } } } };
});

// A run is repeated with `SAVING_SEED`, as far as time allows: requests and answers keep their own. `SAVING_STEPS` makes it longer.
const seed = Number(process.env.SAVING_SEED ?? Date.now() % 1_000_000);
const steps = Number(process.env.SAVING_STEPS ?? 80);

test(`whatever fails, no last edit is lost or gets into another record (seed ${seed})`, { timeout: 900_000 }, async () => {
  const { next: random, one: oneOf } = randomFrom(seed);
  const chance = (part: number) => random() < part;
  for (const channel of ['error', 'log', 'warn'] as const) vi.spyOn(console, channel).mockReturnValue();

  const line = await startCrashing(newFolder());
  const page = await openPractice(line);
  const { patientModel, entryModel } = page;
  const patients = [await page.newPatient('c0'), await page.newPatient('c1'), await page.newPatient('c2')].map(({ id }) => id);
  await page.open(patients[0] ?? null, { changeMode: 'session' });

  /** The last edit of each entry, with the code of its patient, and of each patient. */
  const texts = new Map<string, { readonly text: string; readonly code: string }>();
  const comments = new Map<string, string>();
  let count = 3;

  // While a workflow has frozen the models, the page takes no input.
  const openCode = () => (patientModel.refKey && !patientModel.isFrozen() && patientModel.values.code) || undefined;
  function write() {
    const code = openCode();
    if (!code || !entryModel.refKey || entryModel.isFrozen()) return;
    const name = page.written().split(':')[0] || `e${count++}`;
    texts.set(name, { text: `${name}:${count++}`, code });
    page.write(texts.get(name)?.text ?? '');
  }
  function comment() {
    const code = openCode();
    if (!code) return;
    comments.set(code, `${code}:${count++}`);
    patientModel.edit('comment', comments.get(code) ?? '');
  }
  function openEntry() {
    const { currentPatient, sessions } = page.state().patient;
    const keys = Object.keys(sessions[currentPatient ?? '']?.items ?? {});
    if (keys.length > 0) page.openEntry(oneOf(keys));
  }
  const modes = ['session', 'session', 'split', 'history'] as const;
  const openPatient = () => {
    const open = page.patientId();
    if (open && !isTempPatientId(open) && !patients.includes(open)) patients.push(open); // whom the doctor has made here
    return page.open(chance(0.9) ? oneOf(patients) : null, { changeMode: oneOf(modes), ignoreError: chance(0.3) });
  };
  // Some workflows save beside the queue.
  const saveAtOnce = () => {
    const { refKey } = entryModel;
    if (refKey) page.run(() => saveRecord(refKey));
  };
  const lots: readonly [number, () => unknown][] = [
    [40, write],
    [15, comment],
    [10, page.newEntry],
    [15, openEntry],
    [4, saveAtOnce],
    [4, () => void openPatient()], // and goes on working meanwhile
    [4, openPatient],
    [2, () => page.create(`Pacient 8001${String(count++).padStart(6, '01')}`)],
    [30, () => pause(random() * 60)],
    [1, () => void line.restart()],
  ];
  const actions = lots.flatMap(([number, act]) => Array.from({ length: number }, () => act));

  // The line is now good, now bad.
  let quality = 1;
  line.fate = async ({ method }): Promise<Fate> => {
    if (chance(0.3)) await pause(random() * 30);
    const isAnswered = chance(method === 'GET' ? 0.95 : quality); // who can't open anybody can't write either
    return isAnswered ? 'answered' : oneOf(['refused', 'lost', 'unanswered'] as const);
  };
  for (let step = 0; step < steps; step++) {
    if (chance(0.1)) quality = oneOf([1, 0.7, 0.3, 0]);
    await (page.patientId() ? oneOf(actions) : openPatient)();
  }

  line.fate = () => 'answered';
  await line.restart();
  const isAllSaved = () => {
    page.store.dispatch(serStoreProcessChanges());
    expect(page.pending()).toEqual([]);
  };
  await vi.waitFor(isAllSaved, { timeout: 60_000, interval: 200 });

  const stored: { text: string; code: string }[] = [];
  for (const code of new Set([...texts.values()].map((last) => last.code).concat(...comments.keys()))) {
    const { patient }: { patient: PatientRecord } = await page.stored(`patients/byCode?code=${code}`);
    expect(patient.comment ?? undefined).toBe(comments.get(code));
    const entries: HrDocument[] = await page.stored(`patients/${patient.id}/hrs`);
    stored.push(...entries.map((entry) => ({ text: textOf(entry), code })));
  }
  const sorted = (list: Iterable<{ readonly text: string; readonly code: string }>) =>
    [...list].map(({ text, code }) => `${text} of ${code}`).sort();
  expect(sorted(stored)).toEqual(sorted(texts.values()));
});
