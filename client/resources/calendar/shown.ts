import type { EventInput } from '@fullcalendar/react';
import { getAppoType } from 'shared/clever-utils/practice';
import type { Appointment, Identity } from 'shared/md';
import {
  type AppointmentsState,
  type AppointmentType,
  type Calendar,
  type CalendarMode,
  isPeriod,
  type SelectedCals,
} from '#reducers/appointments';

export interface NamedCalendar {
  readonly key: string;
  readonly label: string;
}

/**
 * The calendars of all identities of a user, first those of the one under which he works: there his new appointments go. Companies call
 * their own ones alike, so who works for several reads whose the others are.
 */
export function calendarsOf(identities: readonly Identity[]): AppointmentsState['cals'] {
  const cals: Record<string, Calendar> = {};
  for (const { info } of identities) {
    const [known, whose] = [Object.values(cals), info.parentLekar?.name ?? info.pzs.name];
    for (const [key, calendar] of Object.entries((info.config.appointmentCals ?? {}) as AppointmentsState['cals']))
      cals[key] ??= {
        ...calendar,
        label: known.some(({ label }) => label === calendar.label) ? `${calendar.label}, ${whose}` : calendar.label,
        default: calendar.default && !known.some((each) => each.default),
      };
  }
  return cals;
}

/** The calendars by their names. */
export const namedCalendars = (cals: Readonly<Record<string, { readonly label?: string }>>): readonly NamedCalendar[] =>
  Object.entries(cals)
    .map(([key, { label = '' }]) => ({ key, label }))
    .sort((one, other) => one.label.localeCompare(other.label));

/** What decides which appointments are seen, and how. */
export interface Shown {
  readonly mode: CalendarMode;
  /** Each calendar has a column of its own. */
  readonly isMultiple: boolean;
  readonly editMode: boolean;
  readonly calendars: readonly NamedCalendar[];
  readonly selected: SelectedCals;
  readonly types: readonly AppointmentType[];
}

export const isOneCalendarShown = ({ mode, isMultiple, calendars, selected }: Omit<Shown, 'editMode' | 'types'>): boolean =>
  calendars.length <= 1 || (!isMultiple && mode === 'month') || selected.week.length === 1;

/** A name that ends so is seen in all calendars. */
const isForAll = ({ patient }: Appointment) => Boolean(patient?.endsWith('!!!'));

/** The classes of an appointment. They carry its colours. */
export const classesOf = ({ type, style, patient, ref }: Appointment): string[] => [
  ...(type ? [`code-${type}`] : []),
  ...(Number(style) ? [`style-${style}`] : []),
  ...(patient && !ref?.patientId ? ['no-patient'] : []),
];

/** The name of the calendar stands at an appointment where more than one can be meant. A column of its own has it as its heading. */
const showsCalendar = ({ mode, isMultiple, calendars, selected }: Shown) =>
  calendars.length > 1 && !isMultiple && (mode === 'month' ? !selected.month : selected.week.length !== 1);

/** The appointments as the calendar view takes them. The record itself goes along untouched. */
export function shownAppointments(appointments: readonly Appointment[], shown: Shown): readonly EventInput[] {
  const { mode, isMultiple, editMode, calendars, selected, types } = shown;
  const isOne = isOneCalendarShown(shown);
  const ofMonth = selected.month ?? calendars[0]?.key;
  const chosen = mode !== 'month' ? selected.week : ofMonth ? [ofMonth] : [];
  const isMixed = !isMultiple && calendars.length > 1;
  const isOfChosen = ({ cal }: Appointment) => chosen.length === 0 || chosen.includes(cal ?? '');
  const labels = new Map(showsCalendar(shown) ? calendars.map(({ key, label }) => [key, label]) : []);
  return appointments
    .filter((appointment) => {
      if (isOne) return !editMode || isPeriod(appointment);
      return isMultiple || !isPeriod(appointment);
    })
    .filter((appointment) => !isMixed || isOfChosen(appointment) || isForAll(appointment))
    .map((appointment) => {
      const { id = '', start, end, cal, title, customTitle, display } = appointment;
      const isForeign = isMixed && !isOfChosen(appointment);
      const isNameless = Number(display) === 0 || Number(display) === 100;
      const ownTitle = isNameless && !customTitle ? getAppoType(types, appointment) : title;
      const isBackground = isPeriod(appointment) && !editMode;
      return {
        id,
        title: (isForeign ? calendars.find(({ key }) => key === cal)?.label : ownTitle) ?? '',
        start: start ?? '',
        ...(end && { end }),
        className: [
          ...classesOf(appointment),
          ...(isForeign ? ['always-visible'] : []),
          ...(isPeriod(appointment) && editMode ? ['background'] : []),
        ].join(' '),
        ...(isBackground && { display: 'background' }),
        extendedProps: { appointment, calendar: labels.get(cal ?? '') ?? '', isForeign },
      };
    });
}
