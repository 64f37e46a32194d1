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
import { type Ref, useImperativeHandle, useRef, useState } from 'react';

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

interface CalendarProps {
  readonly props?: CalendarOptions;
  /** What is shown. Other than `props` it may change at any time: only what differs is drawn anew. */
  readonly events?: readonly EventInput[];
  /** So may the hours and days. */
  readonly hours?: Pick<CalendarOptions, 'slotMinTime' | 'slotMaxTime' | 'weekends'>;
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
  return (
    <div className="calendar">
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
