import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { redChangeDefaultPatient, redSetCalendarDateRange } from '../../reducers/appointments.ts';
import { viewOf } from '../../resources/calendar/booking.ts';
import { PromptTvkReservation } from '../../resources/components/prompt-tvk-reservation.tsx';
import { openDialog } from '../../services/dialogs.ts';
import { show } from './page.tsx';

const slot = (id: string, start: string, end: string) => ({ id, summary: id, start, end });
const monday = new Date(2035, 0, 1);
const week = { start: monday, end: new Date(2035, 0, 8) };

test('a week shows its free times, else the nearest day that has some', () => {
  const near = new Date(2035, 0, 20);
  const early = slot('a', '2035-01-02T08:15', '2035-01-02T08:35');
  const late = slot('b', '2035-01-03T12:10', '2035-01-03T12:40');
  const here = viewOf({ available: { x: { slots: [early, late] } }, next: { start: '2035-02-01' } }, week, [], near);
  expect(here).toMatchObject({ from: 8, until: 13, step: 20, offered: undefined, message: undefined });
  const chosen = viewOf({ available: { x: { slots: [early, late] } } }, week, here.slots.slice(0, 1), near);
  expect(chosen.slots.map(({ id }) => id)).toEqual(['b']);
  const elsewhere = slot('c', '2035-02-03T12:10', '2035-02-03T14:40');
  const cases = [
    [{ available: { x: { slots: [elsewhere] } }, next: false, prev: { start: '2034-12-01T08:00' } }, new Date(2034, 11, 1, 8), undefined],
    [{ available: {}, next: { start: '2035-02-01T08:00' } }, new Date(2035, 1, 1, 8), undefined],
    [{ available: {}, next: false }, near, undefined],
    [undefined, undefined, 'Nie sú zverejnené voľné termíny'],
    [{ error: 'x' }, near, 'Nie sú zverejnené voľné termíny (možná chyba servera)'],
  ] as const;
  for (const [answer, offered, message] of cases) expect(viewOf(answer, week, [], near)).toMatchObject({ offered, message });
});

test('the last chosen type counts, a slow server notwithstanding; a time is booked once, for the patient of the opening', async () => {
  const { store, dispatched } = await show(<p />);
  store.dispatch(redSetCalendarDateRange(week));
  store.dispatch(redChangeDefaultPatient({ id: 'p', patient: 'Malý Ján', tel: '0905' }));
  const types = { cal: 'c', obj: [{ title: 'Pomalý' }, { title: 'Rýchly', cal: 'r' }] };
  const posts: { readonly body: string; readonly answer: (response: Response) => void }[] = [];
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (address, init) => {
    const url = new URL(String(address), location.href);
    if (url.pathname.includes('/lekar/')) return Response.json(types);
    if (init?.method === 'POST') return new Promise((answer) => posts.push({ body: String(init.body), answer }));
    const type = url.searchParams.get('obj');
    if (type === 'Pomalý') await new Promise((done) => setTimeout(done, 400));
    return Response.json({ available: { x: { slots: [slot(`${type}`, '2035-01-02T08:00:00', '2035-01-02T08:20:00')] } } });
  });
  const closed = openDialog(PromptTvkReservation, undefined, true);
  const choice = page.getByLabelText('Typ objednania');
  await expect.element(choice.getByText('Rýchly')).toBeInTheDocument();
  await userEvent.selectOptions(choice, 'Pomalý');
  await userEvent.selectOptions(choice, 'Rýchly');
  const free = () => [...document.querySelectorAll('.free-time')].map(({ textContent }) => textContent);
  await new Promise((done) => setTimeout(done, 600));
  await expect.poll(free).toEqual([expect.stringContaining('Rýchly')]);
  store.dispatch(redChangeDefaultPatient({ id: 'other', patient: 'Iná Eva' }));
  await expect.element(page.getByText('Malý Ján')).toBeVisible();

  await userEvent.click(page.getByText('8:00 – 8:20'));
  await userEvent.keyboard('{Enter}{Enter}');
  expect(posts).toHaveLength(1);
  posts[0]?.answer(Response.json({ wrong: [{ dt: '2035-01-02T08:00:00' }] }, { status: 410 }));
  await expect.element(page.getByRole('alert')).toHaveTextContent('Už nie je možné vytvoriť rezerváciu na termín: 02.01.2035 08:00');
  const saved = () => dispatched().filter(({ type }) => type === 'SAGA_SAVE_APPOINTMENT');
  expect(saved()).toEqual([]);
  await userEvent.click(page.getByText('Potvrdiť'));
  posts[1]?.answer(Response.json({}));
  expect(await closed).toMatchObject({ wasCancelled: false });
  expect(JSON.parse(posts[1]?.body ?? '')).toMatchObject({
    _veskPid: 'p',
    _tel: '0905',
    _reservation: { id: 'Rýchly', idcal: 'r', slots: [{ m: 20 }] },
  });
  const booked = { title: 'Malý Ján - Rýchly', ref: { patientId: 'p', extId: 'Rýchly' }, tvk: true };
  expect(saved()).toMatchObject([{ payload: { source: 'calendar', data: booked } }]);
});
