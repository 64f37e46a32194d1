import '@fullcalendar/react/skeleton.css';
import '@fullcalendar/react/themes/classic/theme.css';
import '@fullcalendar/react/themes/classic/palette.css';
import './calendar.css';
import FullCalendar, { type CalendarApi, type CalendarOptions, type CalendarRef, type EventInput } from '@fullcalendar/react';
import dayGrid from '@fullcalendar/react/daygrid';
import interaction from '@fullcalendar/react/interaction';
import list from '@fullcalendar/react/list';
import slovak from '@fullcalendar/react/locales/sk';
import classicTheme from '@fullcalendar/react/themes/classic';
import timeGrid from '@fullcalendar/react/timegrid';
import { type Ref, type UIEvent, useImperativeHandle, useLayoutEffect, useRef, useState } from 'react';
import { minutesOfDay } from 'shared/time-helper';

const defaults: CalendarOptions = {
  plugins: [dayGrid, timeGrid, list, interaction, classicTheme],
  // Store and local storage keep these names.
  views: {
    month: { type: 'dayGridMonth' },
    agendaWeek: { type: 'timeGridWeek', titleFormat: { day: 'numeric', month: 'numeric', year: 'numeric' } },
    agendaDay: { type: 'timeGridDay' },
  },
  initialView: 'agendaDay',
  locale: { ...slovak, weekTextShort: 'T' },
  weekNumbers: true,
  weekNumberCalculation: 'ISO',
  // With a record of options each slot would make itself a formatter at every change of an appointment.
  slotHeaderFormat: ({ date: { hour, minute } }) => `${hour}:${String(minute).padStart(2, '0')}`,
  height: '100%',
  eventMinHeight: 23,
  eventDisplay: 'block', // of a single view it counts for nothing
  listItemEventBeforeClass: 'event-dot',
};

export interface CalendarHandle {
  /** Drives what is shown: today, previous, next, a date, another view. */
  getCalendarView(): CalendarApi | undefined;
}

interface Hours {
  readonly slotMinTime: string;
  readonly slotMaxTime: string;
  readonly weekends: boolean;
}

interface CalendarProps {
  readonly props?: CalendarOptions;
  /** What is shown. Other than `props` it may change at any time: only what differs is drawn anew. */
  readonly events?: readonly EventInput[];
  /** So may the hours and days. */
  readonly hours?: Hours;
  /** Whether other `props` build the view anew; else those that it began with hold. */
  readonly reInit?: boolean;
  readonly ref?: Ref<CalendarHandle>;
}

/** Appointments by month, week or day. It is big: pages load it when they show it. */
export default function Calendar({ props, events, hours, reInit = false, ref }: CalendarProps) {
  const view = useRef<CalendarRef>(null);
  const [built, setBuilt] = useState({ props, times: 0 });
  if (reInit && built.props !== props) setBuilt({ props, times: built.times + 1 });
  useImperativeHandle(ref, () => ({ getCalendarView: () => view.current?.getApi() }), []);
  // With other hours it begins at its first one again: whoever has scrolled stays where he was.
  const scrolled = useRef<{ readonly area: Element; readonly minutes: number }>(undefined);
  const onScroll = ({ target }: UIEvent) => {
    const area = target as Element;
    const [first, last] = [hours?.slotMinTime, hours?.slotMaxTime].map((time = '') => minutesOfDay(time)) as [number, number];
    scrolled.current = { area, minutes: area.scrollTop && first + ((last - first) * area.scrollTop) / area.scrollHeight };
  };
  const shownHours = Object.values(hours ?? {}).join();
  useLayoutEffect(() => {
    const { current: place } = scrolled;
    if (shownHours && place?.area.isConnected) view.current?.getApi().scrollToTime({ minutes: place.minutes });
  }, [shownHours]);
  return (
    <div className="calendar" onScrollCapture={onScroll}>
      <FullCalendar
        key={built.times}
        ref={view}
        {...defaults}
        {...built.props}
        {...hours}
        {...(events && { events: events as EventInput[] })}
      />
    </div>
  );
}
