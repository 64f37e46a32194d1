import { cleanAppointmentTypes } from 'shared/cleverUtils';
import { dateDifference } from 'shared/dates';
import type { Appointment, IdentityInfo } from 'shared/md';
import { newId } from 'shared/new-id';
import type { AppointmentType, DateRange, ForPatient } from '#reducers/appointments';
import { momentOf, titleOf } from '#resources/calendar/appointments';
import type { BookingType, Reservation, Slot, SlotAnswer } from '#sagas/apis/booking';

// What patients can book through the internet, as the dialog shows it, and what becomes of a booked time.

const NOTHING_PUBLISHED = 'Nie sú zverejnené voľné termíny';

export const byStart = (one: Slot, other: Slot): number => one.start.getTime() - other.start.getTime();

const freeSlots = ({ available = {} }: SlotAnswer): readonly Slot[] =>
  Object.values(available).flatMap(({ slots }) =>
    slots.map(({ id, summary, start, end }) => ({ id, title: summary, start: new Date(start), end: new Date(end) })),
  );

const dayOf = (text: string | undefined): Date | undefined => (text ? new Date(text) : undefined);

/** The nearest day with a free time, as an answer about today tells it. */
export const nearestDay = ({ next, available = {} }: SlotAnswer): Date | undefined =>
  dayOf(next ? next.start : Object.keys(available).sort((one, other) => Date.parse(one) - Date.parse(other))[0]);

export interface BookingView {
  readonly slots: readonly Slot[];
  /** The hours that are shown, and the minutes between two lines. */
  readonly from: number;
  readonly until: number;
  readonly step: number;
  /** Where something is free when this week has nothing. */
  readonly offered?: Date | undefined;
  readonly message?: string | undefined;
}

/** What a week shows of an answer. */
export function viewOf(answer: SlotAnswer | undefined, week: DateRange, selected: readonly Slot[], nearest: Date | undefined): BookingView {
  const all = answer ? freeSlots(answer) : [];
  const isHere = all.some(({ start }) => start >= week.start && start < week.end);
  const { next, prev, error } = answer ?? {};
  const offered = !answer || isHere ? undefined : next ? dayOf(next.start) : (dayOf(prev?.start) ?? nearest);
  const lengths = all.map(({ start, end }) => dateDifference(end, start, 'm'));
  const chosen = new Set(selected.map(({ id }) => id));
  return {
    slots: all.filter(({ id }) => !chosen.has(id)),
    from: all.length > 0 ? Math.min(...all.map(({ start }) => start.getHours())) : 7,
    until: all.length > 0 ? Math.max(...all.map(({ end }) => Math.ceil(end.getHours() + end.getMinutes() / 60))) : 14,
    step: all.length > 0 ? Math.min(60, ...lengths) : 15,
    offered,
    message: error ? `${NOTHING_PUBLISHED} (možná chyba servera)` : all.length === 0 && !offered ? NOTHING_PUBLISHED : undefined,
  };
}

export const reservationOf = (
  type: BookingType,
  slots: readonly Slot[],
  { id, patient, email, tel, birthDate }: ForPatient,
  doctor: Pick<IdentityInfo, 'code' | 'name'>,
): Reservation => ({
  _veskPid: id ?? null,
  _meno: patient || 'Objednanie bez pacienta',
  _email: email,
  _tel: tel,
  _datnar: birthDate,
  _acode: doctorCode(doctor),
  _lekar: { lekar: doctor.name },
  _reservation: {
    id: type.title,
    idcal: type.cal,
    slots: slots.map(({ id: slot, start, end }) => ({ id: slot, dt: start.toISOString(), m: dateDifference(end, start, 'm') })),
  },
  _noEmail: true,
});

export const doctorCode = ({ code }: Pick<IdentityInfo, 'code'>): string => code.slice(0, 6).toUpperCase();

/** A booked time as it stands in the practice's own calendar. */
export function bookedAppointment(
  { title }: BookingType,
  { id: extId, start, end }: Slot,
  { id, patient }: ForPatient,
  { appointmentTypes, appointmentCalTVK, appointmentCals }: IdentityInfo['config'],
): Appointment {
  const types = cleanAppointmentTypes(appointmentTypes as Parameters<typeof cleanAppointmentTypes>[0]) as readonly AppointmentType[];
  const type = types.find(({ label }) => label === title);
  const cal = (appointmentCalTVK as string | undefined) ?? Object.keys(appointmentCals ?? {})[0];
  return {
    ref: { source: 'calendar', patientId: id ?? null, objId: newId(), extId },
    title: titleOf(patient, type?.label ?? title, type),
    type: type?.id ?? title,
    typeText: type?.label ?? title,
    ...(cal && { cal }),
    tvk: true,
    start: momentOf(start),
    end: momentOf(end),
    patient: patient ?? null,
    ...(type && { display: type.display, style: type.style, vv: type.vv }),
  };
}
