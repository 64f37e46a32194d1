import { isFreeDay } from 'shared/calendar-helper';
import { endOf, moveDate, startOf } from 'shared/dates';
import type { Unchecked } from 'shared/requests';
import type { StoredAppointment as Appointment } from 'shared/requests/appointments';
import type { WantedTerm } from 'shared/requests/search';

interface Span {
  readonly start: Date;
  readonly end: Date;
}

/** So many are offered. */
export const TERMS = 5;
const STEP = 5 * 60_000;

const minutesOf = (time: unknown, usual: number): number => {
  const [, hours, minutes] = /^(\d\d?):(\d\d)/.exec(String(time ?? '')) ?? [];
  return hours ? Number(hours) * 60 + Number(minutes) : usual;
};

const spanOf = ({ start, end }: Appointment): Span => ({ start: new Date(start), end: new Date(end ?? start) });
const isPeriod = ({ display }: Appointment) => Number(display ?? 0) >= 100;

/**
 * The first free terms in the days from a moment on: inside the periods that are set aside for the type, else in the hours of the practice
 * that are set aside for nothing else. Nobody is booked over another one, on a holiday, or while the doctor is away.
 */
export function freeTerms(appointments: readonly Appointment[], from: Date, days: number, wanted: Unchecked<WantedTerm>): readonly Span[] {
  const { type, cal } = wanted;
  const length = Math.max(Number(wanted.duration) || 5, 1) * 60_000;
  const here = appointments.filter((each) => !cal || !each.cal || each.cal === cal);
  const periods = here.filter((each) => isPeriod(each) && each.type !== 'bg-L');
  const own = periods.filter((each) => each.type === `bg-${type}`).map(spanOf);
  const taken = [...here.filter((each) => !periods.includes(each)).map(spanOf), ...(own.length > 0 ? [] : periods.map(spanOf))].sort(
    (one, other) => Number(one.start) - Number(other.start),
  );

  const found: Span[] = [];
  for (let day = startOf(from, 'd'), last = moveDate(day, days, 'd'); day < last; day = moveDate(day, 1, 'd')) {
    if (isFreeDay(day)) continue;
    const hours = {
      start: moveDate(day, minutesOf(wanted.minTime, 7 * 60), 'm'),
      end: moveDate(day, minutesOf(wanted.maxTime, 18 * 60), 'm'),
    };
    const evening = endOf(day, 'd');
    const takenToday = taken.filter(({ start, end }) => start <= evening && end > day);
    const spans = own.length > 0 ? own.filter(({ start }) => start >= day && start <= evening) : [hours];
    for (const span of spans) {
      let start = Math.ceil(Math.max(Number(span.start), Number(from)) / STEP) * STEP;
      while (start + length <= Number(span.end)) {
        const inTheWay = takenToday.find((each) => Number(each.start) < start + length && Number(each.end) > start);
        if (inTheWay) {
          start = Number(inTheWay.end);
          continue;
        }
        found.push({ start: new Date(start), end: new Date(start + length) });
        if (found.length === TERMS) return found;
        start += length;
      }
    }
  }
  return found;
}
