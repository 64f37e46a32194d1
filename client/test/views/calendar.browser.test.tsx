import { expect, test, vi } from 'vitest';
import Calendar, { type CalendarHandle } from '../../resources/components/calendar.tsx';
import { show } from './page.tsx';

const week = {
  initialView: 'agendaWeek',
  initialDate: '2026-12-30',
  headerToolbar: false,
  slotDuration: { minutes: 15 },
  events: [{ title: 'Nováková Zuzana', start: '2026-12-30T08:30:00', end: '2026-12-30T08:45:00' }],
} as const;

test('the calendar speaks Slovak, counts weeks by the ISO rule, and knows its views by the names that the program stores', async () => {
  let handle: CalendarHandle | null = null;
  const calendar = (props: object, reInit = false) => (
    <div style={{ height: 600 }}>
      <Calendar
        ref={(given) => {
          handle = given;
        }}
        props={props}
        reInit={reInit}
      />
    </div>
  );
  const { render } = await show(calendar(week));
  const shown = () => {
    const view = handle?.getCalendarView();
    if (!view) throw new Error('no calendar is shown');
    return view;
  };
  const shows = (view: string, ...texts: string[]) =>
    vi.waitFor(() => {
      expect(shown().view.type).toBe(view);
      for (const text of texts) expect(document.querySelector('.calendar')?.textContent).toContain(text);
    });

  await shows('agendaWeek', 'T 53', '30. decembra 2026', 'Nováková Zuzana', '8:30');
  shown().next();
  await shows('agendaWeek', 'T 1', '4. januára 2027');
  shown().prev();
  await shows('agendaWeek', 'T 53');
  shown().changeView('month');
  await shows('month', 'štvrtok', 'Nováková Zuzana');
  shown().changeView('agendaDay');
  shown().gotoDate('2026-12-29');
  await shows('agendaDay', 'utorok');
  shown().today();
  await vi.waitFor(() => expect(shown().view.activeStart.toDateString()).toBe(new Date().toDateString()));

  const other = { ...week, initialView: 'listDay' };
  render(calendar(other));
  await shows('agendaDay');
  render(calendar(other, true));
  await shows('listDay', 'streda', 'Nováková Zuzana');
});
