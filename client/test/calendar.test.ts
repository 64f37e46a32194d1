import type { Appointment } from 'shared/md';
import { expect, test } from 'vitest';
import {
  redChangeDefaultPatient,
  redSetAppointmentCals,
  redSetAppointmentTypes,
  redSetCalendarEditMode,
  selForPatient,
} from '../reducers/appointments.ts';
import { dblclickAction, dblclickHint, endAtSlot, minutesOf, quickAppointment, usualCalendar } from '../resources/calendar/appointments.ts';
import { describePackages } from '../resources/calendar/packages.ts';
import { rangeOnScreen, shownHours } from '../resources/calendar/settings.ts';
import { calendarsOf, shownAppointments } from '../resources/calendar/shown.ts';
import { identity, loggedIn, reduce } from './store.ts';

const at = (hour: number, minute = 0) => new Date(2035, 0, 3, hour, minute);
const types = [
  { id: 'O', label: 'Objednanie', duration: 5 },
  { id: 'K', label: 'Kontrola', duration: 15, noTypeInTitle: true },
  { id: 'bg-O', label: 'Objednania', duration: 5, display: 100 },
];

test.each([
  // the user's choice; then what the keys do: none, Alt, Shift, Ctrl
  [0, [0, 1, 2, 0]],
  [1, [1, 0, 2, 0]],
  [2, [2, 0, 1, 0]],
] as const)('a double click that usually does %i', (usual, expected) => {
  const keys = [{}, { altKey: true }, { shiftKey: true }, { ctrlKey: true }];
  const none = { altKey: false, shiftKey: false, ctrlKey: false };
  expect(keys.map((pressed) => dblclickAction(usual, { ...none, ...pressed }))).toEqual(expected);
  for (const [index, hint] of ['dblclick', 'alt+dblclick', 'shift+dblclick'].entries())
    expect(dblclickHint(usual, expected[index] ?? 0)).toBe(hint);
});

test('whoever is booked at an hour or on a day that the user has left out is seen, and periods and what began before change nothing', () => {
  const wanted = { minTime: '07:30', maxTime: '18:00', weekends: false };
  const hours = (...times: readonly (readonly [from: Date, until?: Date, display?: string])[]) => {
    const events = times.map(([start, end, display]) => ({ start: start.toISOString(), end: end?.toISOString(), display }));
    return Object.values(shownHours(events as never, wanted));
  };
  const usual = ['07:30', '18:00', false];
  const saturday = new Date(2035, 0, 6, 9);
  expect(hours([at(7, 15), at(7, 45)], [at(17, 45), at(18, 15)], [at(0), at(24)], [at(5), at(6), 'background'])).toEqual(usual);
  expect(hours([at(7, 15), at(7, 30)], [at(18), at(18, 15)])).toEqual(['07:00:00', '19:00:00', false]);
  expect(hours([at(9), at(10)], [at(5, 59)], [at(23, 30), at(24, 30)], [saturday])).toEqual(['05:00:00', '24:00:00', true]);
});

test.each([
  ['agendaWeek', [3, 8], [3, 10], 3],
  ['agendaDay', [6, 7], [6, 7], 6],
  ['agendaDay', [7, 8], [7, 10], 7], // Friday
  ['agendaDay', [9, 10], [8, 10], 9],
  ['agendaDay', [10, 11], [8, 11], 10],
  ['month', [3, 38], [-4, 38], 1], // it begins with a Saturday
  ['month', [-4, 38], [-4, 38], 1],
] as const)('%s: those who are booked for the weekend beside it are asked for, too', (mode, [start, end], [from, until], day) => {
  const august = (date: number) => new Date(2026, 7, date);
  expect(rangeOnScreen(august(start), august(end), mode)).toEqual({ start: august(from), end: august(until), day: august(day) });
});

test('a stretched appointment ends with a slot', () => {
  expect([at(10, 37), at(10, 52), at(10, 30)].map((end) => endAtSlot(end, 15))).toEqual([at(10, 45), at(11), at(10, 30)]);
});

test('an appointment made at once lasts as long as the user says, and needs a type', () => {
  const patient = { id: 'p', patient: 'Novák Ján', duration: 5 };
  const [visit, control] = types;
  const made = quickAppointment(at(8, 30), 'amb', patient, visit);
  expect(made).toMatchObject({ title: 'Novák Ján - Objednanie', ref: { patientId: 'p' }, type: 'O', cal: 'amb', display: 1 });
  expect([new Date(made?.start as string), minutesOf(made as Appointment)]).toEqual([at(8, 30), 5]);
  expect(quickAppointment(at(8), undefined, { duration: 5 }, control)).toMatchObject({
    title: '',
    patient: null,
    ref: { patientId: null },
  });
  expect([quickAppointment(at(8), 'amb', patient, undefined), quickAppointment(at(8), 'amb', { duration: null }, visit)]).toEqual([
    undefined,
    undefined,
  ]);
});

test('a new appointment goes into the usual calendar, and its type stays when the types come again', () => {
  const cals = { b: { label: 'Béčko' }, a: { label: 'Áčko' } };
  const state = reduce(loggedIn(), redSetAppointmentTypes(types), redSetAppointmentCals(cals), redChangeDefaultPatient({ type: 'K' }));
  expect(usualCalendar(state)).toBe('a');
  expect(usualCalendar(reduce(state, redSetAppointmentCals({ ...cals, b: { label: 'Béčko', default: true } })))).toBe('b');
});

test('who works for two companies books with the one where he stands, and reads whose the other calendars are', () => {
  const at = (provider: string, doctor: string, key: string) =>
    identity(`S20731020@${provider}`, ['sestra'], {
      parentLekar: { code: key, name: doctor, pzs: { code: provider } },
      config: { appointmentCals: { [key]: { label: 'Ambulancia', default: true } } },
    });
  const [first, second] = [at('P1', 'MUDr. Novák', 'a'), at('P2', 'MUDr. Horváthová', 'b')];
  const cals = calendarsOf([second, first, second]);
  expect(cals).toMatchObject({ b: { label: 'Ambulancia' }, a: { label: 'Ambulancia, MUDr. Novák' } });
  expect(usualCalendar(reduce(loggedIn(), redSetAppointmentCals(cals)))).toBe('b');
});

test('who stops editing periods makes appointments again, wherever he is', () => {
  const state = reduce(loggedIn(), redSetAppointmentTypes(types), redChangeDefaultPatient({ type: 'K' }));
  expect(selForPatient(reduce(state, redSetCalendarEditMode(false))).type).toBe('K');
  const editing = reduce(state, redSetCalendarEditMode(true));
  expect(selForPatient(editing)).toMatchObject({ type: 'bg-O', display: 100 });
  expect(selForPatient(reduce(editing, redSetCalendarEditMode(false)))).toMatchObject({ type: 'O', display: null });
});

test('each view shows its own appointments, and those that are for all', () => {
  const calendars = [
    { key: 'a', label: 'Ambulancia' },
    { key: 's', label: 'Sestra' },
  ];
  const term = (id: string, members: Partial<Appointment>): Appointment => ({
    id,
    title: id,
    start: at(8).toISOString(),
    type: 'O',
    ...members,
  });
  const all = [
    term('own', { cal: 'a', patient: 'Malá', ref: { patientId: 'p' } }),
    term('hers', { cal: 's', patient: 'Malá' }),
    term('urgent', { cal: 's', patient: 'Malá!!!' }),
    term('hidden', { cal: 'a', display: 0, style: 10 }),
    term('period', { cal: 'a', display: 100, type: 'bg-O' }),
  ];
  const usual = {
    mode: 'agendaWeek',
    isMultiple: false,
    editMode: false,
    calendars,
    selected: { week: ['a'], month: null },
    types,
  } as const;
  const shown = (members: object) =>
    shownAppointments(all, { ...usual, ...members }).map(({ title, className }) => `${title}: ${className}`);
  const ofA = ['own: code-O', 'Sestra: code-O no-patient always-visible', 'Objednanie: code-O style-10', 'Objednania: code-bg-O'];
  expect(shown({})).toEqual(ofA);
  expect(shown({ editMode: true })).toEqual(['Objednania: code-bg-O background']);
  expect(shown({ selected: { week: [], month: null } })).toHaveLength(4); // periods of several calendars aren't mixed
  expect(shown({ mode: 'month', selected: { week: ['s'], month: 'a' } })).toEqual(ofA);
});

test('what is left of bought packages stands beside what is planned', () => {
  const log = {
    a: { vvMap: { H2: { count: 1 }, 160: { count: 2 }, X: { count: 0 } } },
    b: { vvMap: { H2: { count: 3 }, Y: { count: 1 } } },
  };
  const planned = { H2: { count: 1, title: 'Masáž' }, Z: { count: 5, title: 'iný' } };
  const { text, title } = describePackages(log, planned);
  expect(text).toBe('160: 2/0; H2: 4/1; X: 0/0');
  expect(title.split('\n')[1]).toBe('Výkon H2 (Masáž): Nevyčerpané 4, Naplánované: 1');
  expect(describePackages()).toEqual({ text: '', title: '' });
});
