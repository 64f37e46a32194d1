import { randomUUID } from 'node:crypto';
import { buildPersonFromStore } from 'shared/cleverData';
import { hrStates } from 'shared/cs/entries';
import { formatDate, moveDate, startOf } from 'shared/dates';
import type { PatientRecord } from 'shared/records';
import { PERSONS, type PersonName } from '#demo/persons';
import type { Practice } from '#practice';
import { WAITING_ROOM } from '#replication/access';

/** Who came today, in this order. */
const ARRIVALS: readonly (readonly [person: PersonName, reason?: string])[] = [
  ['driver', 'vodičský preukaz'],
  ['heart'],
  ['diabetic', 'kontrola glykémie, nalačno'],
  ['mother'],
  ['onLeave', 'kontrola PN, bolí ho chrbát aj v noci'],
];
const DONE = 1;
const EVERY = 7;

/** The waiting room of the doctor and her nurse, filled anew each day: yesterday's patients are gone. */
export async function fillWaitingRoom({ accounts, counters, db, records, replicas }: Practice, stackId = 'a10482'): Promise<void> {
  const store = replicas.open(WAITING_ROOM);
  const today = startOf(new Date(), 'day');
  const { rows } = await store.allDocs({ include_docs: true });
  const present = rows.flatMap(({ doc }) => (doc?.stackId === stackId ? [doc] : []));
  if (present.some(({ ct }) => new Date(String(ct)) >= today) || !accounts.find('doktor')) return;
  for (const item of present) await store.put({ ...item, _deleted: true });

  const patients = db.all<{ record: string }>('SELECT record FROM patient').map(({ record }) => JSON.parse(record) as PatientRecord);
  const began = moveDate(new Date(), -EVERY * ARRIVALS.length, 'm');
  let number = 0;
  for (const [name, reason] of ARRIVALS) {
    const { lastName, firstName } = PERSONS[name];
    const patient = patients.find((each) => each.lastName === lastName && each.firstName === firstName);
    if (!patient?.id) continue; // somebody has deleted him
    const entries = records.list('hr', 'patientId', patient.id).filter(({ ownerId }) => String(ownerId).startsWith('A10482'));
    const days = entries.map(({ time }) => formatDate(new Date(time), 'YYYYMMDD')).sort();
    const last = entries.filter(({ time }) => formatDate(new Date(time), 'YYYYMMDD') === days.at(-1));
    const closed = last.filter(({ state }) => (Number(state) || 0) & hrStates.closed);
    number += 1;
    await store.put({
      ...buildPersonFromStore(patient),
      _id: randomUUID(),
      stackId,
      number,
      ct: moveDate(began, EVERY * number, 'm').toISOString(),
      past: number <= DONE,
      ...(reason && { reason }),
      ...(last[0] && {
        attributes: {
          lastHr: { text: formatDate(new Date(last[0].time), 'ddd, DD.MM'), detail: 'dátum poslednej návštevy' },
          'lastVisit-hrcount': { text: `${closed.length}/${last.length}`, detail: 'dekurzy - uzavreté/celkom' },
        },
      }),
    });
  }
  await counters.next(`stackNumber_${stackId}`, number);
}
