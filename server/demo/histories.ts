import { setImmediate as nextTurn } from 'node:timers/promises';
import { isFreeDay } from 'shared/calendar-helper';
import { dateDifference, moveDate, startOf } from 'shared/dates';
import type { PatientRecord } from 'shared/records';
import type { Accounts } from '#accounts';
import type { Database } from '#database';
import type { Doctor } from '#demo/entries';
import { randomNumbers } from '#demo/people';
import { personNames } from '#demo/persons';
import { writePictures } from '#demo/pictures';
import type { Author } from '#demo/stories';
import type { Practice } from '#practice';
import type { Incoming } from '#records';

const PENDING = 'demoPatients';

interface Pending {
  /** How many patients have their histories already. */
  readonly done: number;
  readonly ids: readonly string[];
}

const remember = (db: Database, pending: Pending) =>
  db.run(
    'INSERT INTO setting (name, value) VALUES (?, ?) ON CONFLICT DO UPDATE SET value = excluded.value',
    PENDING,
    JSON.stringify(pending),
  );

/** Notes the patients whose histories are still to be written. */
export const planHistories = (db: Database, ids: readonly string[]): unknown => remember(db, { done: 0, ids });

/** The accounts of the demo practice as writers of entries. Nothing when the doctor's own is gone. */
function authorsOf(accounts: Accounts): Readonly<Record<Author, Doctor>> | undefined {
  const find = (userName: string, index = 0): Doctor | undefined => {
    const account = accounts.find(userName);
    const [ci, identity] = Object.entries(account ? accounts.identities(account) : {})[index] ?? [];
    return ci && identity ? { userName, ci, identity } : undefined;
  };
  const doctor = find('doktor');
  return (
    doctor && {
      doctor,
      internist: find('doktor', 1) ?? doctor,
      village: find('doktor', 2) ?? doctor,
      nurse: find('sestra') ?? doctor,
      gynaecologist: find('gynekolog') ?? doctor,
      paediatrician: find('pediater') ?? doctor,
      dentist: find('zubar') ?? doctor,
    }
  );
}

const AT_ONCE = 10;

/**
 * Gives the demo patients some years of entries while the server already works. A patient gets all of his or none, and
 * what a stop interrupts goes on with the next start. `withPersons` runs when those with stories of their own have them.
 */
export async function writeHistories(practice: Practice, withPersons: () => Promise<void>): Promise<void> {
  const { accounts, appointments, codeLists, db, ending, records, replicas } = practice;
  const stored = db.get<{ value: string }>('SELECT value FROM setting WHERE name = ?', PENDING);
  if (!stored) return withPersons();
  // The entry library is big, and only a new practice needs it.
  const [{ historian }, { writeTemplates }] = await Promise.all([import('#demo/entries'), import('#demo/templates')]);
  const { done, ids }: Pending = JSON.parse(stored.value);
  const authors = authorsOf(accounts);
  if (!authors || ending.aborted) return;
  if (done === 0) await Promise.all([writeTemplates(codeLists, replicas), writePictures(practice)]);
  const { historyOf, storyOf } = historian(codeLists, authors);
  const accept = <T>(record: T) => record;
  const patientOf = (id: string) => records.find('patient', id) as (PatientRecord & { id: string }) | undefined;
  const isOld = (patient: PatientRecord | undefined) =>
    patient && dateDifference(new Date(), new Date(String(patient.birthDate)), 'Y') > 74;
  const longest = ids.slice(personNames.length).find((id) => isOld(patientOf(id)));

  let hasPersons = false;
  for (let next = done; next < ids.length; next += AT_ONCE) {
    if (!hasPersons && next >= personNames.length) {
      hasPersons = true;
      await withPersons();
    }
    const entries: Incoming[] = [];
    for (const [index, id] of ids.slice(next, next + AT_ONCE).entries()) {
      const patient = patientOf(id);
      const person = personNames[next + index];
      const history =
        patient && (person ? storyOf(patient, person) : historyOf(patient, next + index - personNames.length, id === longest));
      entries.push(...((history ?? []) as unknown as Incoming[]));
      await nextTurn();
      if (ending.aborted) return;
    }
    db.transaction(() => {
      for (const entry of entries) records.create('hr', entry, { spark: undefined }, accept);
      remember(db, { done: next + AT_ONCE, ids });
    });
  }
  db.transaction(() => {
    fillCalendar(
      ids
        .slice(personNames.length)
        .map(patientOf)
        .filter((patient) => patient !== undefined),
      (appointment) => appointments.put(appointment),
    );
    db.run('DELETE FROM setting WHERE name = ?', PENDING);
  });
}

const PURPOSES = [
  ['O', 'Objednanie'],
  ['K', 'Kontrola'],
  ['OKI', 'Odbery krvi/injekcie'],
  ['P', 'Preventívna prehliadka'],
] as const;

/** Terms of the last and the next weeks, for the doctor and the nurse. */
function fillCalendar(patients: readonly (PatientRecord & { id: string })[], put: (appointment: Incoming) => unknown): void {
  const { below, pick } = randomNumbers(12);
  const today = startOf(new Date(), 'day');
  const add = (date: Date, from: number, length: number, members: Readonly<Record<string, unknown>>) => {
    const start = moveDate(date, from, 'm');
    const ref = { source: 'calendar', ...(members.ref as object | undefined) };
    put({ style: 0, cal: 'amb', ...members, ref, start: start.toISOString(), end: moveDate(start, length, 'm').toISOString() });
  };
  const appoint = (date: Date, from: number, length: number, [type, typeText]: (typeof PURPOSES)[number], members = {}) => {
    const patient = pick(patients);
    const name = `${patient.lastName} ${patient.firstName}`;
    add(date, from, length, {
      title: `${name} - ${typeText}`,
      patient: name,
      type,
      typeText,
      display: 1,
      ref: { patientId: patient.id },
      ...members,
    });
  };
  const period = (date: Date, from: number, until: number, type: string, typeText: string, cal: string) =>
    add(date, from * 60, (until - from) * 60, { title: typeText, patient: null, type, typeText, display: 100, cal });

  for (let day = -10; day <= 25; day++) {
    const date = moveDate(today, day, 'd');
    if (isFreeDay(date)) continue;
    period(date, 7, 8, 'bg-OKI', 'Odbery krvi/injekcie', 'sestra');
    period(date, 8, 12, 'bg-O', 'Objednania', 'amb');
    for (let minutes = 8 * 60; minutes < 12 * 60; minutes += 10 + 5 * below(5)) appoint(date, minutes, 10, pick(PURPOSES));
    for (let minutes = 7 * 60; minutes < 8 * 60; minutes += 10 + 5 * below(3)) appoint(date, minutes, 5, PURPOSES[2], { cal: 'sestra' });
    if (below(3) === 0) appoint(date, 13 * 60 + 15 * below(6), 20, PURPOSES[1]);
  }

  const workdays = Array.from({ length: 20 }, (_, day) => moveDate(today, day + 1, 'd')).filter((date) => !isFreeDay(date));
  const [tomorrow = today, next = today] = workdays;
  add(tomorrow, 14 * 60, 15, { title: 'Hrašková - Objednanie', patient: 'Hrašková', type: 'O', typeText: 'Objednanie', display: 1 });
  appoint(next, 14 * 60, 20, PURPOSES[3], { vv: ['160'], description: 'nalačno' });
  const absence = workdays.find((date) => date.getDay() === 3 && date > moveDate(today, 7, 'd')) ?? next;
  const away = { title: 'Lekár neprítomný', patient: null, type: 'L', typeText: 'Lekár neprítomný', display: 0, description: 'školenie' };
  add(absence, 13 * 60, 2 * 24 * 60 + 3 * 60, away);
}
