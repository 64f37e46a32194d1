import { formatDate } from 'shared/dates';
import type { Appointment } from 'shared/md';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { servePractice } from '../../../server/test/served-practice.ts';
import {
  redSetAppointments,
  redSetCalendarDateRange,
  sagaCleanAppointments,
  sagaDeleteAppointment,
  sagaFetchAppointments,
  sagaSaveAppointment,
} from '../../reducers/appointments.ts';
import { type Fate, startUnreliable } from '../saving/unreliable.ts';

beforeEach(() => {
  vi.resetModules();
  for (const method of ['error', 'log', 'warn'] as const) vi.spyOn(console, method).mockReturnValue();
});

const week = (day: number) => ({ start: new Date(2035, 0, day), end: new Date(2035, 0, day + 7) });
const on = (day: number, members: Partial<Appointment> = {}): Appointment => ({
  title: `${day}.`,
  start: new Date(2035, 0, day, 8).toISOString(),
  end: new Date(2035, 0, day, 8, 10).toISOString(),
  ref: { source: 'calendar', objId: `a${day}` },
  ...members,
});

async function openCalendar() {
  const line = await startUnreliable(await servePractice());
  const { openPage } = await import('./page.ts');
  const page = await openPage({ ...line.server, url: line.url });
  const { store, state } = page;
  const shows = (...titles: string[]) => vi.waitFor(() => expect(state().appointments.events.map(({ title }) => title)).toEqual(titles));
  const turnTo = (day: number) => {
    store.dispatch(redSetCalendarDateRange(week(day)));
    store.dispatch(sagaFetchAppointments());
  };
  const messages = () => Object.keys(state().messages.items).filter((id) => id.startsWith('watch'));
  return { ...page, line, shows, turnTo, messages };
}

test('who leafs quickly sees the week on which he stops, and what was booked while it was loaded', async () => {
  const { store, state, line, shows, turnTo } = await openCalendar();
  turnTo(1);
  expect(state().app.busy.active).toBe(1); // a key that is pressed now waits
  for (const day of [2, 9, 16]) store.dispatch(sagaSaveAppointment({ data: on(day), source: 'calendar' }));
  await shows('2.');
  line.fate = async ({ path }): Promise<Fate> => {
    if (path.startsWith('appointments/query')) await new Promise((done) => setTimeout(done, 300));
    return 'answered';
  };
  turnTo(8);
  await new Promise((done) => setTimeout(done, 100)); // the first answer is on its way
  turnTo(15);
  store.dispatch(sagaSaveAppointment({ data: on(17), source: 'calendar' }));
  await shows('16.', '17.');
  store.dispatch(sagaCleanAppointments());
  await shows();
  await vi.waitFor(() => expect(state().app.busy.active).toBe(0));
});

test('a server that hangs does not hold the calendar for ever', async () => {
  const { store, line, shows, turnTo, messages } = await openCalendar();
  turnTo(8);
  store.dispatch(sagaSaveAppointment({ data: on(9), source: 'calendar' }));
  await shows('9.');
  turnTo(1);
  await shows();
  const { timeout } = AbortSignal;
  vi.spyOn(AbortSignal, 'timeout').mockImplementation(() => timeout.call(AbortSignal, 500)); // time flies
  onTestFinished(() => void vi.restoreAllMocks());
  line.fate = () => new Promise(() => {});
  turnTo(8);
  await vi.waitFor(() => expect(messages()).toHaveLength(1));
  line.fate = () => 'answered';
  turnTo(8);
  await shows('9.');
});

test('a change that fails is told, undone and never stored later; one that arrives leaves what a colleague has written', async () => {
  const { store, state, line, shows, turnTo, messages } = await openCalendar();
  turnTo(1);
  store.dispatch(sagaSaveAppointment({ data: on(2), source: 'calendar' }));
  await shows('2.');
  const [former] = state().appointments.events as [Appointment];
  const moved = { ...former, start: new Date(2035, 0, 3, 8).toISOString(), end: new Date(2035, 0, 3, 9).toISOString() };
  line.fate = ({ method }) => (method === 'PUT' ? 'lost' : 'answered');
  store.dispatch(sagaSaveAppointment({ data: moved, former, source: 'calendar' }));
  await vi.waitFor(() => expect(messages()).toHaveLength(1));
  expect(state().messages.items[messages()[0] ?? '']?.text).toMatch(/^Nevedno, či sa termín uložil: 03\.01\. 08:00/);
  expect(state().appointments.events).toEqual([former]);
  expect(state().appointments.events[0]).not.toBe(moved);

  line.fate = () => 'answered';
  const token = (await line.server.login()).id;
  const noted = { ...former, description: 'nalačno' };
  await line.server.call('PUT', `/api/appointments/calendar/${former.id}`, { token, body: noted });
  store.dispatch(sagaSaveAppointment({ data: moved, former, source: 'calendar' }));
  await vi.waitFor(() => expect(state().appointments.events).toEqual([{ ...moved, description: 'nalačno', mt: expect.any(String) }]));

  // He saves between the page's last look and its own save.
  const [noticed] = state().appointments.events as [Appointment];
  let isFirst = true;
  line.fate = async ({ method }): Promise<Fate> => {
    if (method === 'PUT' && isFirst) {
      isFirst = false;
      await line.server.call('PUT', `/api/appointments/calendar/${former.id}`, { token, body: { ...noticed, description: 'poobede' } });
    }
    return 'answered';
  };
  store.dispatch(sagaSaveAppointment({ data: { ...noticed, style: 2 }, former: noticed, source: 'calendar' }));
  await vi.waitFor(() => expect(state().appointments.events).toMatchObject([{ style: 2, description: 'poobede' }]));
  expect(messages()).toEqual([]);
});

test('who books a day that is over reads so', async () => {
  const { store, state } = await openCalendar();
  const told = () => state().messages.items['calendar-past']?.text;
  const on2020 = (display: number) => on(2, { display, start: '2020-01-02T07:00:00Z', end: '2020-01-02T07:10:00Z' });
  const saves = [on(3), on2020(100), on2020(1)];
  for (const data of saves) {
    expect(told()).toBeUndefined();
    store.dispatch(
      sagaSaveAppointment({ data: { ...data, ref: { source: 'calendar', objId: String(saves.indexOf(data)) } }, source: 'calendar' }),
    );
    await new Promise((done) => setTimeout(done, 300));
  }
  await vi.waitFor(() => expect(told()).toBe('Objednané, hoci tento čas už uplynul: 02.01. 08:00 2.'));
});

test('of two who change one appointment each keeps what he has changed, also where it hangs together', async () => {
  const { store, state, line, shows, turnTo } = await openCalendar();
  turnTo(1);
  store.dispatch(sagaSaveAppointment({ data: on(2, { patient: 'Malá', typeText: 'Kontrola' }), source: 'calendar' }));
  await shows('2.');
  const [former] = state().appointments.events as [Appointment];
  const at = (hour: number, minute = 0) => new Date(2035, 0, 2, hour, minute).toISOString();
  const colleague = { ...former, start: at(10), end: at(10, 10), patient: 'Nová', title: 'Nová - Kontrola' };
  const token = (await line.server.login()).id;
  await line.server.call('PUT', `/api/appointments/calendar/${former.id}`, { token, body: colleague });
  // The same start written in another way, and nothing where nothing was, are no changes.
  const start = formatDate(new Date(at(8)), 'YYYY-MM-DDTHH:mm:ssZ');
  const data = { ...former, start, end: at(8, 25), description: null, typeText: 'Odber', title: 'Malá - Odber' };
  store.dispatch(sagaSaveAppointment({ data, former, source: 'calendar' }));
  await shows('Nová - Odber');
  const [{ start: begin, end, patient }] = state().appointments.events as [Appointment];
  expect([begin, end].map((date) => new Date(String(date)).toISOString())).toEqual([at(10), at(10, 25)]);
  expect(patient).toBe('Nová');
});

test('what a colleague has deleted meanwhile goes from the calendar, whatever is done with it', async () => {
  const { store, state, line, shows, turnTo, messages } = await openCalendar();
  turnTo(1);
  for (const day of [2, 3]) store.dispatch(sagaSaveAppointment({ data: on(day), source: 'calendar' }));
  await shows('2.', '3.');
  const [first, second] = state().appointments.events as [Appointment, Appointment];
  const token = (await line.server.login()).id;
  for (const { id } of [first, second]) await line.server.call('DELETE', `/api/appointments/calendar/${id}/0`, { token });
  store.dispatch(sagaDeleteAppointment({ data: first, source: 'calendar' }));
  await shows();
  expect(messages()).toEqual([]);
  store.dispatch(redSetAppointments([second]));
  const written = { ...second, title: 'x', description: 'nalačno', customTitle: true };
  store.dispatch(sagaSaveAppointment({ data: written, former: second, source: 'calendar' }));
  await shows();
  const [lost] = messages();
  expect(state().messages.items[lost ?? '']?.text).toBe('Termín medzitým niekto zmazal: 03.01. 08:00 x, nalačno');
  state().messages.items[lost ?? '']?.action?.();
  await shows('x');
  expect([messages(), state().appointments.events[0]?.description]).toEqual([[], 'nalačno']);
});

test('what a colleague has moved meanwhile is not deleted with the old time, and who changes what he has changed reads what it was', async () => {
  const { store, state, line, shows, turnTo } = await openCalendar();
  turnTo(1);
  store.dispatch(sagaSaveAppointment({ data: on(2, { description: 'krv' }), source: 'calendar' }));
  await shows('2.');
  const [former] = state().appointments.events as [Appointment];
  const token = (await line.server.login()).id;
  const at = (day: number, minute = 0) => new Date(2035, 0, day, 10, minute).toISOString();
  const moved = { ...former, start: at(4), end: at(4, 10), description: 'moč' };
  await line.server.call('PUT', `/api/appointments/calendar/${former.id}`, { token, body: moved });
  const told = () => Object.values(state().messages.items).map(({ text }) => text);

  store.dispatch(sagaDeleteAppointment({ data: former, source: 'calendar' }));
  await vi.waitFor(() => expect(state().appointments.events).toMatchObject([{ start: moved.start }]));
  const refused = 'Termín sa nezmazal: 02.01. 08:00 2., krv (medzitým ho niekto zmenil: 04.01. 10:00 2., moč)';
  await vi.waitFor(() => expect(told()).toContain(refused));
  const own = { ...former, description: 'EKG' };
  for (const description of ['EKG', 'EKG a krv']) {
    store.dispatch(sagaSaveAppointment({ data: { ...own, description }, former, source: 'calendar' }));
    await vi.waitFor(() => expect(state().appointments.events).toMatchObject([{ start: moved.start, description }]));
  }
  expect(told().filter((text) => String(text).includes('platí vaša'))).toEqual([
    'Termín medzitým zmenil aj niekto iný, platí vaša zmena. Predtým: 04.01. 10:00 2., moč',
  ]);
  const [shown] = state().appointments.events as [Appointment];
  store.dispatch(sagaDeleteAppointment({ data: shown, source: 'calendar' }));
  await shows();
});
