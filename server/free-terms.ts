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

/** In milliseconds: a year of a large practice is gone through for each of its days. */
const spanOf = ({ start, end }: Appointment) => ({ start: Date.parse(start), end: Date.parse(end ?? start) });
/** Time that is set aside for something. */
const isPeriod = ({ display, type }: Appointment) => Number(display ?? 0) >= 100 && type !== 'bg-L';

/**
 * The first free terms in the days from a moment on: inside the periods that are set aside for the type, else in the hours of the practice
 * that are set aside for nothing else. Nobody is booked over another one, on a holiday, or while the doctor is away.
 */
export function freeTerms(appointments: readonly Appointment[], from: Date, days: number, wanted: Unchecked<WantedTerm>): readonly Span[] {
  const { type, cal } = wanted;
  const length = Math.max(Number(wanted.duration) || 5, 1) * 60_000;
  const here = appointments.filter((each) => !cal || !each.cal || each.cal === cal);
  const periods = here.filter(isPeriod);
  const own = periods.filter((each) => each.type === `bg-${type}`).map(spanOf);
  const taken = (own.length > 0 ? here.filter((each) => !isPeriod(each)) : here).map(spanOf).sort((one, other) => one.start - other.start);
  const [opens, closes] = [minutesOf(wanted.minTime, 7 * 60), minutesOf(wanted.maxTime, 18 * 60)];

  const found: Span[] = [];
  for (let day = startOf(from, 'd'), last = moveDate(day, days, 'd'); day < last; day = moveDate(day, 1, 'd')) {
    if (isFreeDay(day)) continue;
    const [morning, evening] = [Number(day), Number(endOf(day, 'd'))];
    const takenToday = taken.filter(({ start, end }) => start <= evening && end > morning);
    const spans =
      own.length > 0
        ? own.filter(({ start }) => start >= morning && start <= evening)
        : [{ start: Number(moveDate(day, opens, 'm')), end: Number(moveDate(day, closes, 'm')) }];
    for (const span of spans) {
      let start = Math.ceil(Math.max(span.start, Number(from)) / STEP) * STEP;
      while (start + length <= span.end) {
        const inTheWay = takenToday.find((each) => each.start < start + length && each.end > start);
        if (inTheWay) {
          start = inTheWay.end;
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
