import storeConfig from '../client/configs/storeConfig.ts';
import rootReducer, { type StoreState } from '../client/reducers/index.ts';
import {
  redPatientOrganize,
  redSessionPartialUpdate,
  redSwitchCurrentPatient,
  redUpsertPatient,
  type SessionRecord,
} from '../client/reducers/patient.ts';
import type { Action } from '../client/reducers/slice.ts';
import type { BenchRow } from './run.ts';

const DAY = 86_400_000;

/** An entry of a dozen sections. */
const entry = (index: number): SessionRecord => ({
  id: `e${index}`,
  patientId: 'a',
  code: '1',
  state: 1,
  time: new Date(Date.now() - index * DAY).toISOString(),
  type: 'examination',
  billTo: '25',
  ownerId: 'A12345020@P12345678901',
  summary: `Vyšetrenie ${index}`,
  u: 'doktor',
  data: {
    t: Array.from({ length: 12 }, (_, id) => ({
      id,
      order: id,
      props: { type: 't' },
      value: { text: { value: `nález ${index}.${id}`, props: {} } },
    })),
  },
});

const sessions = Array.from({ length: 1000 }, (_, index) => entry(index));
const reduce = (state: StoreState, ...actions: readonly Action[]) => actions.reduce(rootReducer, state);
const opened = reduce(
  storeConfig.initState,
  redSwitchCurrentPatient({ patientId: 'a' }),
  redUpsertPatient({ id: 'a', data: { id: 'a' }, sessions }),
);

/** The median time of one run, in milliseconds. */
function median(run: (index: number) => unknown): number {
  const times = Array.from({ length: 300 }, (_, index) => {
    const start = performance.now();
    run(index);
    return performance.now() - start;
  });
  return times.sort((one, other) => one - other)[150] ?? 0;
}

const inMs = (time: number) => `${time.toFixed(3)} ms`;
const unknown = { type: 'NOBODY_TAKES_IT', payload: undefined };
const baseline = () => inMs(median(() => reduce(opened, unknown)));

export const rows: readonly BenchRow[] = [
  {
    name: 'an action that touches one record, 1,000 entries loaded',
    goal: '1 ms',
    run: async () => {
      let state = opened;
      const time = median((index) => {
        const sessionId = `e${(index * 37) % 1000}`;
        state = reduce(state, redSessionPartialUpdate({ patientId: 'a', sessionId, data: { summary: `zmena ${index}` } }));
      });
      return { value: inMs(time), baseline: `${baseline()} (an action nobody takes)` };
    },
  },
  {
    name: 'rebuild of a history of 1,000 entries',
    goal: '1 ms',
    run: async () => ({ value: inMs(median(() => reduce(opened, redPatientOrganize({ patientId: 'a' })))), baseline: baseline() }),
  },
];
