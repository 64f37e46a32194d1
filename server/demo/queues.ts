/*
 * Deals up to twelve patients from the database out to two queues in memory and moves a counter
 * through each. The rows are read once, when the function is called; after that `call` changes
 * only `done`, and `state` works out the counts and the waiting tickets from it. Nothing goes back
 * to the database, so a new call of the function starts the queues afresh.
 */
import type { PatientRecord } from 'shared/records';
import type { Database } from '#database';

interface Ticket {
  readonly cislo: number;
  readonly priezvisko?: string;
  readonly meno?: string;
  readonly rc?: string;
  readonly tel?: string;
  readonly text?: string;
  readonly time?: string;
  readonly smsinfo?: number;
}

interface Queue {
  readonly idradu: number;
  readonly nazovradu: string;
  readonly recepty: number;
  readonly tickets: readonly Ticket[];
  /**
   * Number of tickets already called, and so also the index of the next one.
   */
  done: number;
}

const WHAT_FOR = ['recept', 'kontrola', '', 'bolesť hrdla', 'preventívka', 'výsledky', ''];

/** The queue-ticket service as a made-up practice has it: two queues, whose tickets can be called and given back. */
export function ticketQueues(db: Database) {
  const rows = db.all<{ record: string }>('SELECT record FROM patient ORDER BY rowid LIMIT 12 OFFSET 20');
  const tickets = rows.map(({ record }, index): Ticket => {
    const { lastName, firstName, code, telephone } = JSON.parse(record) as PatientRecord;
    const cislo = index + 1;
    // The third ticket has only a phone number and a time; it returns before names or a reason are
    // added.
    if (index === 2) return { cislo, tel: String(telephone || '+421905123456'), time: '10:20' };
    // Indexes 6 and 9 land on an empty string, so those tickets get no `text`.
    const text = WHAT_FOR[index % WHAT_FOR.length];
    return {
      cislo,
      ...(lastName && { priezvisko: lastName }),
      ...(firstName && { meno: firstName }),
      ...(code && { rc: code }),
      ...(text && { text }),
      ...(index === 1 && { smsinfo: 1 }),
    };
  });
  const queues: readonly Queue[] = [
    { idradu: 1, nazovradu: 'Lekár', recepty: 2, tickets: tickets.slice(0, 8), done: 1 },
    { idradu: 2, nazovradu: 'Odbery', recepty: 0, tickets: tickets.slice(8), done: 0 },
  ];
  return {
    /** As the service tells its state. */
    state: () =>
      queues.map(({ tickets: all, done, ...queue }) => ({
        ...queue,
        pocet: all.length,
        pocetvybavenych: done,
        nasleduje: all.slice(done),
      })),
    /** Calls the next ticket, or gives the last one back. Answers whom it called. */
    call(idradu: unknown, posun: unknown): Ticket | undefined {
      const queue = queues.find((each) => each.idradu === idradu);
      if (!queue) return undefined;
      if (posun === -1) {
        queue.done = Math.max(0, queue.done - 1);
        return undefined;
      }
      // Past the last ticket this is undefined, and `done` stays put.
      const called = queue.tickets[queue.done];
      if (called) queue.done += 1;
      return called;
    },
  };
}
