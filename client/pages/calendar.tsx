import './calendar.css';
import type { CalendarOptions } from '@fullcalendar/react';
import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { useSelector } from 'react-redux';
import { moveDate } from 'shared/dates';
import { pickDate } from 'zavuvavez/date-picker';
import hotkeyMap from '#configs/hotkeyMap';
import { createCbDispatchSearch } from '#libs/callback-repo';
import { eventAggregator } from '#libs/page-events';
import { dispatch, globalState } from '#libs/store';
import { changeLayout, sagaSetSpeedDialItems } from '#reducers/app';
import {
  type CalendarMode,
  redSetAppointmentsMode,
  redSetCalendarDateRange,
  sagaCleanAppointments,
  sagaFetchAppointments,
  selAppointmentCals,
  selAppointmentSelectedCals,
  selAppointments,
  selAppointmentsMode,
  selAppointmentTypes,
  selCalendarDateRange,
  selCalendarEditMode,
} from '#reducers/appointments';
import { endCharacter } from '#reducers/search';
import { AppointmentCalendar } from '#resources/calendar/appointment-calendar.tsx';
import { followAppointmentInfo } from '#resources/calendar/appointment-info';
import { useFreshAppointments } from '#resources/calendar/fresh';
import { namedCalendars, shownAppointments } from '#resources/calendar/shown';
import { actionDropdown } from '#resources/components/action-dropdown';
import type { CalendarHandle } from '#resources/components/calendar.tsx';
import { Icon } from '#resources/components/icon.tsx';

const MODES: readonly (readonly [mode: CalendarMode, icon: string, label: string])[] = [
  ['month', 'today', 'Mesiac'],
  ['agendaWeek', 'view_week', 'Týždeň'],
  ['agendaDay', 'schedule', 'Deň'],
];

/** Where the calendar opens: at the range of the last time, if it is still known. */
function initialDate(): CalendarOptions {
  const state = globalState();
  const range = selCalendarDateRange(state);
  if (!range) return {};
  // A month on screen begins with days of the one before.
  return { initialDate: selAppointmentsMode(state) === 'month' ? moveDate(range.start, 1, 'w') : range.start };
}

/** The appointments of the practice by month, week or day. */
export default function CalendarPage() {
  const appointments = useSelector(selAppointments);
  const mode = useSelector(selAppointmentsMode);
  const editMode = useSelector(selCalendarEditMode);
  const selected = useSelector(selAppointmentSelectedCals);
  const types = useSelector(selAppointmentTypes);
  const cals = useSelector(selAppointmentCals);
  const calendars = useMemo(() => namedCalendars(cals), [cals]);
  const [title, setTitle] = useState('');
  const view = useRef<CalendarHandle>(null);
  const area = useRef<HTMLDivElement>(null);
  const range = useRef<HTMLButtonElement>(null);

  const events = useMemo(
    () => shownAppointments(appointments, { mode, isMultiple: false, editMode, calendars, selected, types }),
    [appointments, mode, editMode, calendars, selected, types],
  );
  const [options] = useState<CalendarOptions>(() => ({
    ...initialDate(),
    initialView: selAppointmentsMode(globalState()),
    datesSet: ({ start, end, view: shown }) => {
      setTitle(shown.title);
      dispatch(redSetCalendarDateRange({ start, end }));
      dispatch(sagaFetchAppointments({ updatePlannedVv: true }));
    },
  }));
  const api = useCallback(() => view.current?.getCalendarView(), []);
  useFreshAppointments(useCallback(() => false, []));

  useEffect(() => {
    dispatch(changeLayout({ showRightPanel: false }));
    const items = [
      { label: 'Tlač', icon: 'print', keyShortcut: hotkeyMap.sbActionPrint, callback: createCbDispatchSearch(`@tlac${endCharacter}`) },
      {
        label: 'Akcia',
        icon: 'play_circle_outline',
        keyShortcut: hotkeyMap.sbActionActions,
        callback: createCbDispatchSearch(`@akcia${endCharacter}`),
      },
    ];
    dispatch(sagaSetSpeedDialItems({ items }));
    const stops = [
      eventAggregator.subscribe('calendar_goto_date', (date) => api()?.gotoDate(date)),
      ...(area.current ? [followAppointmentInfo(area.current, (id) => selAppointments(globalState()).find((each) => each.id === id))] : []),
    ];
    return () => {
      for (const stop of stops) stop();
      dispatch(sagaCleanAppointments());
    };
  }, [api]);
  useEffect(() => {
    if (api()?.view.type !== mode) api()?.changeView(mode);
  }, [mode, api]);

  const pickDay = () => {
    const now = api()?.getDate();
    if (range.current && now) pickDate(range.current, now, (day) => day && api()?.gotoDate(day));
  };
  const [, icon] = MODES.find(([name]) => name === mode) ?? [];
  return (
    <section className="calendar-page" aria-label="Kalendár">
      <header>
        <button
          type="button"
          className="chip range"
          ref={range}
          title="Týždeň, v ktorom sa nachádzate. Klik pre navigáciu."
          onClick={pickDay}
        >
          {title}
        </button>
        <button type="button" className="chip" title="Posun dozadu" aria-label="Posun dozadu" onClick={() => api()?.prev()}>
          <Icon name="navigate_before" />
        </button>
        <button type="button" className="chip" title="Posun dopredu" aria-label="Posun dopredu" onClick={() => api()?.next()}>
          <Icon name="navigate_next" />
        </button>
        <button
          type="button"
          className="chip mode"
          title="Typy zobrazenia"
          aria-label="Typy zobrazenia"
          onClick={({ currentTarget }) =>
            actionDropdown.open(
              currentTarget,
              MODES.map(([name, modeIcon, label]) => ({ label, icon: modeIcon, callback: () => dispatch(redSetAppointmentsMode(name)) })),
            )
          }
        >
          <Icon name={icon} />
        </button>
      </header>
      <div className="columns" ref={area}>
        <section>
          <AppointmentCalendar ref={view} events={events} options={options} />
        </section>
      </div>
    </section>
  );
}
