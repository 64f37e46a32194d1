import { beforeEach, expect, test, vi } from 'vitest';
import { newFolder, startServer } from '../../../server/test/server-process.ts';
import { sagaDeleteAppointment, sagaSaveAppointment } from '../../reducers/appointments.ts';

beforeEach(() => {
  vi.resetModules();
  for (const method of ['error', 'log', 'warn'] as const) vi.spyOn(console, method).mockReturnValue();
});

test('what an entry says of an appointment is in the calendar of the server, in the order in which it was written', async () => {
  const server = await startServer(newFolder());
  const { openPage } = await import('./page.ts');
  const { store, changePatient, state } = await openPage(server);
  expect(state().appointments.types.length).toBeGreaterThan(0);
  const patientId = await changePatient('1', '+421905111111');
  const of = (objId: string, time: string, text = '') => {
    const value = { time: { value: time, props: time ? { propValue: `${time}T08:00:00.000Z` } : {} }, text: { value: text, props: {} } };
    const section = { obj: [{ id: 1, order: 0, props: { type: 'obj', objId }, value }] };
    return { data: { patientId, hrId: 'a1', objId, section }, source: 'session' } as const;
  };
  store.dispatch(sagaSaveAppointment(of('first', ''))); // it has no time yet
  store.dispatch(sagaSaveAppointment(of('first', '2035-01-04')));
  store.dispatch(sagaSaveAppointment(of('first', '2035-01-05', 'nalačno')));
  store.dispatch(sagaSaveAppointment(of('second', '2035-01-06')));
  store.dispatch(sagaDeleteAppointment(of('second', '2035-01-06')));
  store.dispatch(sagaDeleteAppointment(of('third', ''))); // the server never had it
  store.dispatch(sagaSaveAppointment(of('last', '2035-01-07')));
  const token = (await server.login()).id;
  const stored = async () => (await server.call('GET', '/api/appointments/query?dateFrom=2035-01-01&dateTo=2035-02-01', { token })).body;
  const starts = (await vi.waitFor(async () => {
    const found: { readonly start: string; readonly ref: object }[] = await stored();
    expect(found.at(-1)?.start).toContain('2035-01-07');
    return found;
  })) as readonly { readonly start: string; readonly ref: object }[];
  expect(starts.map(({ start }) => start.slice(0, 10))).toEqual(['2035-01-05', '2035-01-07']);
  expect(starts[0]?.ref).toMatchObject({ hrId: 'a1', patientId, objId: 'first' });
  expect(Object.keys(state().messages.items).filter((id) => id.startsWith('watch'))).toEqual([]);
});
