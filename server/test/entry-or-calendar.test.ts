import type { StoredAppointment as Appointment } from 'shared/requests/appointments';
import { expect, test } from 'vitest';
import { believeEntry, memoryOf, memoryOfSynced } from '../entry-or-calendar.ts';

const [AT_8, AT_9, AT_10, AT_11] = ['08', '09', '10', '11'].map((hour) => `2035-01-02T${hour}:00:00.000Z`);
const [FIRST, SECOND] = ['2035-01-01T07:00:00.000Z', '2035-01-01T07:00:05.000Z'];

/** What the entry has booked: eight to nine. */
const BOOKED = { title: 'Malá Eva - Kontrola', start: AT_8, end: AT_9, description: null };
const MOVED = { start: AT_10, end: AT_11 };

interface Case {
  /** What is changed in the calendar, and whether that comes into the entry. */
  readonly calendar: object;
  readonly sync?: boolean;
  /** The writer's page still shows the entry as it was before. */
  readonly isOutdated?: boolean;
  /** What the writer changes in the section, one after the other. */
  readonly entry: readonly object[];
  readonly holds: object;
}

const cases: Readonly<Record<string, Case>> = {
  'a note beside the time from which the calendar has moved it': {
    ...{ calendar: MOVED, entry: [{ description: 'nalačno' }] },
    holds: { ...MOVED, description: 'nalačno' },
  },
  'another time than the calendar has, which has a note of its own': {
    ...{ calendar: { ...MOVED, description: 'nalačno' }, entry: [{ start: AT_9, end: AT_10 }] },
    holds: { start: AT_9, end: AT_10, description: 'nalačno' },
  },
  'another end: it belongs to the beginning that stands beside it': {
    ...{ calendar: MOVED, entry: [{ end: AT_10 }] },
    holds: { start: AT_8, end: AT_10 },
  },
  'another type, when somebody has written a title of his own': {
    ...{ calendar: { title: 'EKG', customTitle: true }, entry: [{ title: 'Malá Eva - Odber', type: 'O' }] },
    holds: { title: 'EKG', type: 'O' },
  },
  'the former time, after the calendar has put its own into the entry': {
    ...{ calendar: MOVED, sync: true, entry: [{ start: AT_8, end: AT_9 }] },
    holds: { start: AT_8, end: AT_9 },
  },
  'notes beside the former time, which the page still shows': {
    ...{ calendar: MOVED, sync: true, isOutdated: true, entry: [{ description: 'nalačno' }, { description: null }] },
    holds: { ...MOVED, description: null },
  },
  'a note and then another time, while the page still shows the former one': {
    ...{ calendar: MOVED, sync: true, isOutdated: true, entry: [{ description: 'nalačno' }, { start: AT_9, end: AT_10 }] },
    holds: { start: AT_9, end: AT_10, description: 'nalačno' },
  },
};

test.each(Object.entries(cases))('the entry tells %s', (_name, { calendar, sync, isOutdated, entry, holds }) => {
  const booked = { id: 'a', ...believeEntry(undefined, BOOKED, FIRST) } as Appointment;
  expect(booked).toMatchObject(BOOKED);
  const memory = sync ? memoryOfSynced(booked, { ...BOOKED, ...calendar }, SECOND as string) : memoryOf(booked);
  let appointment = { ...booked, ...calendar, ...memory } as Appointment;
  let section = sync && !isOutdated ? { ...BOOKED, ...calendar } : BOOKED;
  for (const change of entry) {
    section = { ...section, ...change };
    appointment = believeEntry(appointment, section, isOutdated ? FIRST : SECOND) as Appointment;
  }
  expect(appointment).toMatchObject(holds);
});
