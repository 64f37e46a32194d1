import { moveDate } from 'shared/dates';
import type { Task } from 'shared/requests/tasks';
import { expect, test, vi } from 'vitest';
import { Accounts } from '#accounts';
import { Appointments } from '#appointments';
import { openDatabase } from '#database';
import { forgetOldJournal, writeJournal } from '#journal';
import { Records } from '#records';
import { Reminders } from '#reminders';
import { newFolder, page, query, startServer, written } from './server-process.ts';

const NOON = new Date(2026, 4, 5, 12);

test('a clock that was a year ahead for a minute costs no reminder', () => {
  const db = openDatabase(newFolder());
  const [appointments, records, sent] = [new Appointments(db), new Records(db), vi.fn()];
  const patient = records.create('patient', { code: '1', email: 'a@example.com', com: 1 }, { spark: undefined }, (next) => next);
  const appoint = (start: Date) => appointments.put({ start: start.toISOString(), ref: { patientId: patient.id } });
  const reminders = new Reminders(db, { accounts: new Accounts(db), appointments, records, outbox: sent });
  reminders.put({ _fn: 'r', kind: 'appointment-notification', title: 'Termín', daysInAdvance: 1, time: '08:00' } as Task);
  for (const days of [1, 2]) appoint(moveDate(NOON, days, 'd'));

  reminders.run(moveDate(NOON, 12, 'M'));
  expect(sent).not.toHaveBeenCalled();
  for (const minutes of [0, 1]) reminders.run(moveDate(NOON, minutes, 'm'));
  expect(sent).toHaveBeenCalledTimes(1);
  reminders.run(moveDate(NOON, 1, 'd'));
  expect(sent).toHaveBeenCalledTimes(2);
  db.close();
});

test('who starts a server whose clock has fallen back is told', async () => {
  const data = newFolder();
  const server = await startServer(data);
  const { make } = await page(server);
  const { id } = await make('patients', { code: '8001011234', lastName: 'Malý' });
  await make(`patients/${id}/hrs`, { type: 'examination', time: new Date().toISOString(), data: written('kašeľ') });
  const startAgain = async () => {
    const next = await startServer(data);
    await next.kill();
    return next.output();
  };
  await server.kill();
  expect(await startAgain()).not.toContain('Počítač so serverom ukazuje');
  query(data, `UPDATE hr SET record = json_set(record, '$.mt', '2099-05-05T10:00:00.000Z')`);
  expect(await startAgain()).toMatch(/ukazuje dátum .*, posledné dekurzy sú však z 05\.05\.2099\./);
});

test('the journal keeps its time, also when the clock is wrong for a moment', () => {
  vi.useFakeTimers();
  const db = openDatabase(newFolder());
  const at = (days: number, work: () => unknown) => {
    vi.setSystemTime(moveDate(NOON, days, 'd'));
    work();
  };
  const write = () => writeJournal(db, { userName: 'x', action: 'delete' });
  const count = () => db.get<{ count: number }>('SELECT count(*) AS count FROM journal')?.count;
  for (let day = 0; day < 100; day++) at(day, write);
  at(99, () => forgetOldJournal(db));
  expect(count()).toBe(91);
  at(500, () => {
    write();
    forgetOldJournal(db);
  });
  at(99, () => forgetOldJournal(db));
  expect(count()).toBe(90);
  db.close();
  vi.useRealTimers();
});
