import type { Identity } from 'shared/md';
import { collectEvents } from 'shared/patient-events';
import { calculatePatientSummary, stateInfoOf } from 'shared/patient-summary';
import { entryOf } from './entries.ts';
import type { BenchRow } from './run.ts';
import { median } from './timing.ts';

const ENTRIES = 1000;

/** How long it takes, and how long a letter typed meanwhile had to wait at worst. */
async function measure() {
  const entries = Array.from({ length: ENTRIES }, (_, day) => entryOf(day, 12));
  const patient = { billTo: '25', code: '7551014444', birthDate: '1975-01-01', gender: 'female' } as const;
  const identity = {
    roles: [],
    info: { code: 'A12345020@P1', name: 'Doktor', specialization: '020', pzs: {}, config: {} },
  } as unknown as Identity;
  const sessions = Object.fromEntries(entries.map((entry) => [entry.id ?? '', entry]));
  const times: number[] = [];
  const pauses: number[] = [];
  for (let run = 0; run < 20; run++) {
    let last = performance.now();
    let longest = 0;
    const timer = setInterval(() => {
      const now = performance.now();
      longest = Math.max(longest, now - last);
      last = now;
    });
    const started = performance.now();
    await calculatePatientSummary(patient, entries, {}, stateInfoOf({ currentUserIdentity: identity }, sessions));
    collectEvents(patient, entries, { identity: identity.info.code });
    times.push(performance.now() - started);
    await new Promise((done) => setTimeout(done, 5));
    clearInterval(timer);
    pauses.push(longest);
  }
  const copying = performance.now();
  structuredClone(entries);
  return { time: median(times), pause: median(pauses), copy: performance.now() - copying };
}

const row = (name: string, goal: string, of: 'time' | 'pause'): BenchRow => ({
  name,
  goal,
  async run() {
    const measured = await measure();
    return { value: `${measured[of].toFixed(1)} ms`, baseline: `${measured.copy.toFixed(1)} ms copying the entries` };
  },
});

export const rows: readonly BenchRow[] = [
  row(`the summary of a patient with ${ENTRIES.toLocaleString('en')} entries`, '150 ms', 'time'),
  row('the longest that a letter waits meanwhile', '16 ms', 'pause'),
];
