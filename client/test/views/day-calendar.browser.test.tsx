import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { redSetAppointments, redSetDataDateRange } from '../../reducers/appointments.ts';
import DayCalendar from '../../resources/calendar/day-calendar.tsx';
import { show } from './page.tsx';

test('a day whose appointments could not be loaded is not told to have none', async () => {
  const { store } = await show(<DayCalendar />);
  const count = page.getByTitle('Počet objednaných pacientov za deň');
  await expect.element(count).toHaveTextContent('?');
  store.dispatch(redSetDataDateRange({ start: new Date(), end: new Date() }));
  store.dispatch(redSetAppointments([]));
  await expect.element(count).toHaveTextContent('0');
});
