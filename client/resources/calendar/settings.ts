import type { EventInput } from '@fullcalendar/react';
import { moveDate, startOf } from 'shared/dates';
import { minutesOfDay } from 'shared/time-helper';
import type { CalendarMode } from '#reducers/appointments';
import { selUserPrefs } from '#reducers/current-user';
import type { StoreState } from '#reducers/index';

// What becomes of an appointment that is made for the open patient. An appointment's type may name one as its `how`.
export const DONT_CREATE_HR = 0;
/** It stands in the patient's entry of today. */
export const CREATE_HR_IN_CURRENT_SESSION = 1;
/** It stands in an entry of its own, which is closed at once. */
export const CREATE_HR_IN_SEPARATE_SESSION = 2;
export type CreateHr = typeof DONT_CREATE_HR | typeof CREATE_HR_IN_CURRENT_SESSION | typeof CREATE_HR_IN_SEPARATE_SESSION;

/** All calendars together, or each that is chosen in a column of its own. */
export const MODE_SINGLE = 1;
export const MODE_MULTIPLE = 2;

// What a double click on free time does.
export const DBLCLICK_OPEN_FORM = 0;
export const DBLCLICK_CREATE_APPO = 1;
export const DBLCLICK_CREATE_APPO_NO_PATIENT = 2;
export type DblclickAction = typeof DBLCLICK_OPEN_FORM | typeof DBLCLICK_CREATE_APPO | typeof DBLCLICK_CREATE_APPO_NO_PATIENT;

/** The hour is written at every slot. */
export const SLOT_LABELS_ALL = 1;

const FIRST_TIME = '07:00:00';
const LAST_TIME = '18:00:00';
const SLOT = 5;

/** How the user wants his calendars. */
export function calendarSettings(state: StoreState) {
  const { weekends, minTime, maxTime, slotDuration, slotLabels, insertOnDblclick, detailsOnClick } = selUserPrefs(state, 'calendar_prefs');
  const first = String(minTime || FIRST_TIME);
  const last = String(maxTime || LAST_TIME);
  const isInOrder = minutesOfDay(last) > minutesOfDay(first);
  if (!isInOrder) console.error('Calendar settings error: end time of calendar should be after start time');
  return {
    weekends: Number(weekends) === 1,
    minTime: isInOrder ? first : FIRST_TIME,
    maxTime: isInOrder ? last : LAST_TIME,
    /** Minutes. */
    slot: Number.parseInt(String(slotDuration), 10) || SLOT,
    hasAllLabels: Number(slotLabels) === SLOT_LABELS_ALL,
    insertOnDblclick: (Number(insertOnDblclick) || DBLCLICK_OPEN_FORM) as DblclickAction,
    detailsOnClick: Boolean(Number(detailsOnClick)),
  };
}

/** Weekends beside the days on screen belong to them: they are left out, but only as long as nobody is booked there. */
export function rangeOnScreen(start: Date, end: Date, mode: CalendarMode) {
  const nextWeek = moveDate(startOf(moveDate(end, -1, 'd'), 'w'), 1, 'w');
  if (mode === 'month') {
    const day = startOf(moveDate(start, 2, 'w'), 'M');
    return { start: startOf(day, 'w'), end: nextWeek, day };
  }
  const sinceSaturday = mode === 'agendaDay' ? (start.getDay() + 1) % 7 : 0;
  return {
    start: sinceSaturday > 2 ? start : moveDate(start, -sinceSaturday, 'd'),
    end: mode === 'agendaDay' && end.getDay() % 6 > 0 ? end : nextWeek,
    day: start,
  };
}

type Times = Pick<ReturnType<typeof calendarSettings>, 'minTime' | 'maxTime' | 'weekends'>;

const HOUR = 60;
const fullHour = (minutes: number) => `${String(Math.min(minutes / HOUR, 24)).padStart(2, '0')}:00:00`;

/** The hours and days that the user wants to see, and those at which somebody is booked all the same: else he comes and nobody knows of him. */
export function shownHours(events: readonly EventInput[], { minTime, maxTime, weekends }: Times) {
  const hours = { slotMinTime: minTime, slotMaxTime: maxTime, weekends };
  for (const { start, end, display } of events) {
    const from = new Date(String(start));
    if (display === 'background' || Number.isNaN(from.getTime())) continue;
    const first = from.getHours() * HOUR + from.getMinutes();
    const last = first + (end ? (Date.parse(String(end)) - from.getTime()) / 60_000 : 0);
    if (from.getDay() % 6 === 0) hours.weekends = true;
    if (last <= minutesOfDay(hours.slotMinTime)) hours.slotMinTime = fullHour(first - (first % HOUR));
    if (first >= minutesOfDay(hours.slotMaxTime)) hours.slotMaxTime = fullHour(Math.ceil((last + 1) / HOUR) * HOUR);
  }
  return hours;
}
