import '../../styles/prompt-tvk-reservation.css';
import type { CalendarOptions } from '@fullcalendar/react';
import { Button, NativeSelect } from '@mantine/core';
import { useEffect, useMemo, useRef, useState } from 'react';
import { doctorFor } from 'shared/cleverUtils';
import { formatDate, moveDate, startOf } from 'shared/dates';
import type { IdentityInfo } from 'shared/md';
import { createCbUpsertAppo } from '#libs/callback-repo';
import { globalState } from '#libs/store';
import { selCalendarDateRange, selForPatient } from '#reducers/appointments';
import { selCurrentUserIdentity } from '#reducers/current-user';
import { markDays } from '#resources/calendar/appointment-calendar.tsx';
import { momentOf } from '#resources/calendar/appointments';
import { bookedAppointment, byStart, doctorCode, nearestDay, reservationOf, viewOf } from '#resources/calendar/booking';
import Calendar from '#resources/components/calendar.tsx';
import { Dialog } from '#resources/components/dialog.tsx';
import { Icon } from '#resources/components/icon.tsx';
import { type BookingType, book, fetchBookingTypes, fetchSlots, type Slot, type SlotAnswer } from '#sagas/apis/booking';
import type { DialogProps } from '#services/dialogs';

const NO_CONNECTION = 'Chyba komunikácie so serverom';
const GONE = 'Už nie je možné vytvoriť rezerváciu';

const hour = (hours: number) => `${String(hours).padStart(2, '0')}:00:00`;

/** For whom and for which doctor it is: both stay as they were when the dialog opened. */
function begin() {
  const state = globalState();
  const shown = selCalendarDateRange(state);
  return {
    doctor: doctorFor(selCurrentUserIdentity(state)?.info as IdentityInfo),
    patient: selForPatient(state),
    date: shown?.day ?? shown?.start ?? new Date(),
  };
}

/** Books a time that the practice publishes on the internet, for the patient of new appointments. */
export function PromptTvkReservation({ dialog }: DialogProps<undefined, never>) {
  const [{ doctor, patient, date: firstDate }] = useState(begin);
  const [types, setTypes] = useState<readonly BookingType[]>([]);
  const [type, setType] = useState<BookingType>();
  const [shown, setShown] = useState<{ readonly date: Date; readonly answer?: SlotAnswer | undefined }>({ date: firstDate });
  const [nearest, setNearest] = useState<Date>();
  const [selected, setSelected] = useState<readonly Slot[]>([]);
  const [error, setError] = useState('');
  const [isBooking, setIsBooking] = useState(false);
  /** Answers to an earlier question show nothing any more. */
  const asked = useRef(0);
  const confirming = useRef<HTMLButtonElement>(null);

  const fail = (told: string, cause: unknown) => {
    console.error(told, cause);
    setError(NO_CONNECTION);
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: once
  useEffect(() => {
    fetchBookingTypes(doctorCode(doctor)).then(setTypes, (cause) => fail('Cannot load lekar info', cause));
  }, []);

  // The chosen time has left the calendar, and the keys go on.
  useEffect(() => {
    if (selected.length > 0) confirming.current?.focus();
  }, [selected]);

  const slotsFor = (chosen: BookingType, date: Date, told: string) =>
    fetchSlots(doctorCode(doctor), chosen, momentOf(date)).catch((cause) => {
      fail(told, cause);
      return undefined;
    });

  const goTo = async (date: Date, chosen = type, known?: SlotAnswer) => {
    const question = ++asked.current;
    setError('');
    setShown({ date });
    if (!chosen) return;
    const answer = known ?? (await slotsFor(chosen, date, 'Cannot load available slots'));
    if (question === asked.current) setShown({ date, answer });
  };
  const choose = async (title: string) => {
    const chosen = types.find((each) => each.title === title);
    const question = ++asked.current;
    const { date } = shown;
    setType(chosen);
    setSelected([]);
    setNearest(undefined);
    setShown({ date });
    setError('');
    if (!chosen) return;
    const now = new Date();
    const answer = await slotsFor(chosen, now, 'Cannot get nearest slot');
    if (question !== asked.current) return;
    if (answer) setNearest(nearestDay(answer));
    const isThisWeek = startOf(date, 'w').getTime() === startOf(now, 'w').getTime();
    if (isThisWeek) setShown({ date, answer });
    else await goTo(date, chosen);
  };
  const confirm = async () => {
    if (!type || isBooking || selected.length === 0) return;
    setError('');
    setIsBooking(true);
    try {
      const wrong = await book(reservationOf(type, selected, patient, doctor));
      if (wrong) {
        const times = wrong.map(({ dt }) => formatDate(new Date(dt), 'DD.MM.YYYY HH:mm')).join(', ');
        setError(times ? `${GONE} na termín: ${times}` : GONE);
        return;
      }
      for (const slot of selected) createCbUpsertAppo(bookedAppointment(type, slot, patient, doctor.config), 'calendar')();
      dialog.ok();
    } catch (cause) {
      fail('Cannot create reservation', cause);
    } finally {
      setIsBooking(false);
    }
  };

  const { date, answer } = shown;
  const monday = startOf(date, 'w');
  const week = { start: monday, end: moveDate(monday, 1, 'w') };
  const view = viewOf(answer, week, selected, nearest);
  const { from, until, step, offered, message } = view;
  const options = useMemo(
    (): CalendarOptions => ({
      ...markDays(),
      initialView: 'agendaWeek',
      initialDate: date,
      headerToolbar: false,
      weekNumbers: false,
      allDaySlot: false,
      slotMinTime: hour(from),
      slotMaxTime: hour(until),
      slotDuration: { minutes: step },
      eventClass: 'free-time',
      eventClick: ({ event }) => {
        const { slot } = event.extendedProps as { readonly slot: Slot };
        setSelected((before) => [...before, slot].sort(byStart));
      },
    }),
    [date, from, until, step],
  );
  const events = view.slots.map((slot) => ({ ...slot, extendedProps: { slot } }));
  const isLoading = type && !answer && !error;
  const isCovered = !isLoading && Boolean(!type || message || offered || selected.length > 0);
  const footer = (
    <>
      <Button variant="default" data-focus onClick={() => dialog.cancel()}>
        Zrušiť
      </Button>
      <Button ref={confirming} disabled={selected.length === 0 || isBooking} onClick={confirm}>
        Potvrdiť
      </Button>
    </>
  );
  return (
    <Dialog dialog={dialog} header="Objednanie cez Tavrik" className="prompt-tvk-reservation" footer={footer}>
      {error && (
        <p className="failure" role="alert">
          {error}
        </p>
      )}
      <div className="choices">
        <NativeSelect
          label="Typ objednania"
          value={type?.title ?? ''}
          onChange={({ currentTarget }) => void choose(currentTarget.value)}
          data={[{ value: '', label: 'Vyberte typ objednania' }, ...types.map(({ title }) => title)]}
          disabled={isBooking}
        />
        <div>
          Vybrané termíny
          <div className="selected">
            {selected.map((slot) => (
              <Button
                key={slot.id}
                variant="default"
                title="Zrušiť výber"
                disabled={isBooking}
                rightSection={<Icon name="cancel" />}
                onClick={() => setSelected(selected.filter(({ id }) => id !== slot.id))}
              >
                {formatDate(slot.start, 'DD.MM.YY HH:mm')}
              </Button>
            ))}
          </div>
        </div>
        <b className="whose">{patient.patient || 'Objednanie bez pacienta'}</b>
      </div>
      <div className="weeks">
        <Button variant="default" onClick={() => void goTo(new Date())}>
          Dnes
        </Button>
        <Button variant="default" onClick={() => void goTo(moveDate(date, -1, 'w'))}>
          Späť
        </Button>
        <Button variant="default" onClick={() => void goTo(moveDate(date, 1, 'w'))}>
          Ďalej
        </Button>
        <h3>
          {formatDate(week.start, 'D.M.YYYY')} – {formatDate(moveDate(week.end, -1, 'd'), 'D.M.YYYY')}
        </h3>
      </div>
      <div className="week">
        <div inert={isCovered}>
          <Calendar props={options} events={events} reInit />
        </div>
        {isCovered && (
          <div className="cover">
            {message && <output>{message}</output>}
            {offered && !message && (
              <Button onClick={() => void goTo(offered)}>Najbližší voľný termín je dňa {formatDate(offered, 'DD.MM.YY')}</Button>
            )}
          </div>
        )}
      </div>
    </Dialog>
  );
}
