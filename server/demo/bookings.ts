import { moveDate, startOf } from 'shared/dates';
import type { Database } from '#database';
import { settled, settledAnew } from '#settings';

interface Slot {
  readonly id: string;
  readonly summary: string;
  readonly start: string;
  readonly end: string;
}

interface Published {
  readonly title: string;
  readonly cal: string;
  /** Days of the week, from Monday's 1, and the hours between which patients can come. */
  readonly days: readonly number[];
  readonly from: number;
  readonly until: number;
  readonly minutes: number;
  /** The first and the last week from now. */
  readonly weeks: readonly [number, number];
}

const USUAL = 'ambulancia';
const TYPES: readonly Published[] = [
  { title: 'Preventívna prehliadka', cal: 'prehliadky', days: [2, 4], from: 13, until: 15, minutes: 20, weeks: [0, 5] },
  { title: 'Konzultácia', cal: USUAL, days: [1, 3], from: 12, until: 13, minutes: 30, weeks: [2, 4] },
];

const TAKEN = 'bookedSlots';

/** The service where patients of the made-up practice book free times. */
export function bookingService(db: Database) {
  const taken = (): readonly string[] => JSON.parse(settled(db, TAKEN, () => '[]'));

  const slotsOf = ({ title, cal, days, from, until, minutes, weeks: [first, last] }: Published): readonly Slot[] => {
    const now = new Date();
    const booked = new Set(taken());
    const slots: Slot[] = [];
    for (let week = first; week <= last; week++) {
      for (const day of days) {
        const date = moveDate(startOf(now, 'w'), week * 7 + day - 1, 'd');
        for (let minute = from * 60; minute + minutes <= until * 60; minute += minutes) {
          const start = moveDate(date, minute, 'm');
          const id = `${cal}-${start.toISOString()}`;
          if (start > now && !booked.has(id))
            slots.push({ id, summary: title, start: start.toISOString(), end: moveDate(start, minutes, 'm').toISOString() });
        }
      }
    }
    return slots;
  };

  return {
    types: () => ({ cal: USUAL, obj: TYPES.map(({ title, cal }) => ({ title, ...(cal !== USUAL && { cal }) })) }),
    /** What is free in the week of a date, and the nearest slots before and after it. */
    slots(title: unknown, date: Date) {
      const type = TYPES.find((each) => each.title === title);
      if (!type) return { error: 'unknown type' };
      const all = slotsOf(type);
      const begin = startOf(date, 'w');
      const end = moveDate(begin, 1, 'w');
      const available: Record<string, { slots: Slot[] }> = {};
      for (const slot of all) {
        const start = new Date(slot.start);
        if (start < begin || start >= end) continue;
        const day = startOf(start, 'd').toISOString();
        available[day] ??= { slots: [] };
        available[day].slots.push(slot);
      }
      const next = all.find(({ start }) => new Date(start) >= end);
      const prev = all.findLast(({ start }) => new Date(start) < begin);
      return { available, next: next ? { start: next.start } : false, ...(prev && { prev: { start: prev.start } }) };
    },
    /** Books slots, all or none. Answers those that are gone. */
    book(title: unknown, slots: readonly { readonly id?: unknown; readonly dt?: unknown }[]): readonly { readonly dt: unknown }[] {
      const type = TYPES.find((each) => each.title === title);
      const free = new Set(type && slotsOf(type).map(({ id }) => id));
      const wrong = slots.filter(({ id }) => !free.has(String(id))).map(({ dt }) => ({ dt }));
      if (wrong.length === 0) settledAnew(db, TAKEN, JSON.stringify([...taken(), ...slots.map(({ id }) => id)]));
      return wrong;
    },
  };
}
