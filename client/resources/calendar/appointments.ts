import { dateDifference, formatDate, moveDate } from 'shared/dates';
import type { Appointment, AppointmentRef } from 'shared/md';
import { newId } from 'shared/new-id';
import {
  type AppointmentType,
  type ForPatient,
  selAppointmentCals,
  selAppointmentSelectedCals,
  selAppointmentType,
  selDefaultAppoType,
  selForPatient,
} from '#reducers/appointments';
import type { StoreState } from '#reducers/index';
import {
  calendarSettings,
  DBLCLICK_CREATE_APPO,
  DBLCLICK_CREATE_APPO_NO_PATIENT,
  DBLCLICK_OPEN_FORM,
  type DblclickAction,
} from '#resources/calendar/settings';
import { namedCalendars } from '#resources/calendar/shown';

// Appointments as the calendar builds and changes them.

/** As appointments keep their times. */
export const momentOf = (date: Date): string => formatDate(date, 'YYYY-MM-DDTHH:mm:ssZ');

export const minutesOf = ({ start, end }: Appointment): number => (start && end ? dateDifference(new Date(end), new Date(start), 'm') : 0);

export const lasting = (start: Date, minutes: number) => ({ start: momentOf(start), end: momentOf(moveDate(start, minutes, 'm')) });

/** Whose a time is. Once it is given to somebody else, the entry of the patient before has no hold on it: it would change or delete it. */
export function refOf(patientId: string | null, former?: AppointmentRef): AppointmentRef {
  const isKept = former?.source === 'calendar' || (former?.patientId ?? null) === patientId;
  return former && isKept ? { ...former, patientId } : { source: 'calendar', objId: newId(), patientId };
}

/** The patient and what he comes for. */
export const titleOf = (patient: string | null | undefined, typeText: string | undefined, type: AppointmentType | undefined): string =>
  [patient, !type?.noTypeInTitle && typeText].filter(Boolean).join(' - ');

/** The calendar into which a new appointment goes unless the user says so. */
export function usualCalendar(state: StoreState): string | undefined {
  const { week, month } = selAppointmentSelectedCals(state);
  const cals = selAppointmentCals(state);
  const chosen = state.appointments.mode === 'month' ? (month ?? week[0]) : week[0];
  return chosen ?? Object.keys(cals).find((key) => cals[key]?.default) ?? namedCalendars(cals)[0]?.key;
}

/** The calendar that the user has chosen to see alone: what he puts there is meant for it. */
export function calendarShownAlone(state: StoreState): string | undefined {
  const { week, month } = selAppointmentSelectedCals(state);
  return (state.appointments.mode === 'month' ? month : week.length === 1 && week[0]) || undefined;
}

/** What the next appointment is for, and when the user works: free terms are looked for by it. */
export function getSearchContextForCalendar(state: StoreState) {
  const type = selAppointmentType(state, selDefaultAppoType(state));
  const { minTime, maxTime } = calendarSettings(state);
  const duration = selForPatient(state).duration ?? type?.duration;
  return { type: type?.id, typeText: type?.label, cal: usualCalendar(state), duration, minTime, maxTime };
}

/** An appointment without any question; nothing as long as its type or length is missing. */
export function quickAppointment(
  start: Date,
  cal: string | undefined,
  { id = null, patient = null, duration, display, style }: ForPatient,
  type: AppointmentType | undefined,
): Appointment | undefined {
  if (!type || !duration) return undefined;
  return {
    ref: refOf(id),
    title: titleOf(patient, type.label, type),
    ...lasting(start, duration),
    patient,
    type: type.id,
    ...(cal && { cal }),
    typeText: type.label,
    description: null,
    display: display ?? 1,
    style: style ?? 0,
    ...(type.vv !== undefined && { vv: type.vv }),
  };
}

/** The end of a stretched appointment, moved on to the next slot. */
export function endAtSlot(end: Date, slot: number): Date {
  const over = end.getMinutes() % slot;
  return over ? moveDate(end, slot - over, 'm') : end;
}

const ACTIONS: readonly DblclickAction[] = [DBLCLICK_OPEN_FORM, DBLCLICK_CREATE_APPO, DBLCLICK_CREATE_APPO_NO_PATIENT];

interface Modifiers {
  readonly altKey: boolean;
  readonly ctrlKey: boolean;
  readonly shiftKey: boolean;
}

/** What a double click on free time does: the user's choice, or with Alt or Shift one of the others. */
export function dblclickAction(usual: DblclickAction, { altKey, ctrlKey, shiftKey }: Modifiers): DblclickAction {
  const others = ACTIONS.filter((action) => action !== usual);
  if (!altKey && !ctrlKey && !shiftKey) return usual;
  const other = ctrlKey || altKey === shiftKey ? undefined : others[altKey ? 0 : 1];
  return other ?? DBLCLICK_OPEN_FORM;
}

/** The keys by which a menu tells of that. */
export function dblclickHint(usual: DblclickAction, action: DblclickAction): string {
  if (action === usual) return 'dblclick';
  return ACTIONS.filter((each) => each !== usual).indexOf(action) === 0 ? 'alt+dblclick' : 'shift+dblclick';
}
