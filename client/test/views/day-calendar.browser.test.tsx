import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { redSetAppointments, redSetDataDateRange, selHolidays } from '../../reducers/appointments.ts';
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

test('a public holiday is seen also where the system forces its own colours: those leave only pictures', async () => {
  const { store, render } = await show(<p />);
  vi.useFakeTimers({ now: new Date(selHolidays(store.getState())[0] as string), toFake: ['Date'] });
  try {
    render(<DayCalendar />);
    await vi.waitFor(() => expect(getComputedStyle(document.querySelector('.holiday') as Element).backgroundImage).toMatch(/^url/));
  } finally {
    vi.useRealTimers();
  }
});

test('on a Saturday the patients of that day stand beside those who wait, not the next ones of Monday', async () => {
  vi.useFakeTimers({ now: new Date(2035, 0, 6, 9), toFake: ['Date'] });
  try {
    await show(<DayCalendar />);
    await expect.element(page.getByTitle(/^Deň, v ktorom sa nachádzate/)).toHaveTextContent('6. januára 2035');
  } finally {
    vi.useRealTimers();
  }
});

test('behind Friday stands Monday for who leaves weekends out, unless somebody is booked for one', async () => {
  vi.useFakeTimers({ now: new Date(2035, 0, 5, 9), toFake: ['Date'] });
  try {
    const { store } = await show(<DayCalendar />);
    const day = page.getByTitle(/^Deň, v ktorom sa nachádzate/);
    await page.getByRole('button', { name: 'Posun o deň dopredu' }).click();
    await expect.element(day).toHaveTextContent('8. januára 2035');
    await page.getByRole('button', { name: 'Posun o deň dozadu' }).click();
    await expect.element(day).toHaveTextContent('5. januára 2035');
    store.dispatch(redSetDataDateRange({ start: new Date(), end: new Date() }));
    store.dispatch(redSetAppointments([{ id: 's', start: new Date(2035, 0, 6, 9).toISOString(), display: 1 }] as never));
    for (const [date, count] of [
      ['6', 1],
      ['7', 0],
      ['8', 0],
    ] as const) {
      await page.getByRole('button', { name: 'Posun o deň dopredu' }).click();
      await expect.element(day).toHaveTextContent(`${date}. januára 2035`);
      await expect.element(page.getByTitle('Počet objednaných pacientov za deň')).toHaveTextContent(String(count));
    }
  } finally {
    vi.useRealTimers();
  }
});
