import type { Appointment } from 'shared/md';
import type { ServerId } from 'shared/records';
import type { AppointmentOfEntry } from 'shared/requests/appointments';
import type { DateRange, sagaCloneAppointments } from '#reducers/appointments';
import { apiToValues, orError } from '#sagas/apis/api-helpers';
import { apiS } from '#services/endpoints';

/** Milliseconds after which a silent server is given up: the user goes on, and hears of it. */
const LONGEST_READ = 30_000;
const LONGEST_SAVE = 60_000;

/** "session": made by an entry's appointment section. "calendar": made in the calendar. */
export type AppointmentSource = 'session' | 'calendar';

/** One of the calendar, or what an entry tells of its own. */
interface SentAppointment extends Appointment, AppointmentOfEntry {}

/** The appointment's own id inside its entry. */
const objIdOf = ({ objId, section }: SentAppointment) => (objId || section?.obj?.[0]?.props.objId) as string | undefined;

const rangeOf = ({ start, end }: DateRange) => ({ dateFrom: start.toISOString(), dateTo: end.toISOString() });

export const mdFetchAppointment = (id: string) =>
  orError(async () => apiToValues(await apiS.ask('GET appointments/:id', {}, { at: { id }, within: LONGEST_READ })));

export const mdFetchAppointments = (range: DateRange, patientData = false) =>
  orError(async () =>
    (await apiS.ask('GET appointments/query', { ...rangeOf(range), patientData }, { within: LONGEST_READ })).map(apiToValues),
  );

export const mdFetchPlannedVv = (patientId: ServerId) =>
  orError(async () => apiToValues(await apiS.ask('GET appointments/planned-vv', { patientId }, { within: LONGEST_READ })));

/** Stores an appointment; a new one gets its id. */
export const mdUpsertAppointment = (appointment: SentAppointment, source: AppointmentSource) =>
  orError(async () => {
    if (source === 'session') {
      const manner = { at: { objId: objIdOf(appointment) }, within: LONGEST_SAVE };
      const { id } = await apiS.ask('PUT appointments/session/:objId', appointment, manner);
      return apiToValues({ ...appointment, id });
    }
    if (appointment.id) {
      await apiS.ask('PUT appointments/calendar/:id', appointment, { at: { id: appointment.id }, within: LONGEST_SAVE });
      return apiToValues(appointment);
    }
    const { id } = await apiS.ask('POST appointments/calendar', appointment, { within: LONGEST_SAVE });
    return apiToValues({ ...appointment, id });
  });

/** Deletes an appointment; with `sync` also the section of the entry that made it. False: it was never stored. */
export const mdDeleteAppointment = (appointment: SentAppointment, source: AppointmentSource, sync = false) =>
  orError(async () => {
    const id = appointment.id || objIdOf(appointment);
    if (!id) return false;
    const { hrId } = appointment;
    const manner = { at: { source, id, sync: sync ? 1 : 0 }, within: LONGEST_SAVE };
    await apiS.ask('DELETE appointments/:source/:id/:sync', hrId ? { hrId } : {}, manner);
    return apiToValues(appointment);
  });

/** Copies the periods of a calendar to later weeks. */
export const mdCloneAppointments = ({
  start,
  end,
  range,
  diff,
  cal,
  until,
  override,
}: ReturnType<typeof sagaCloneAppointments>['payload']) =>
  orError(async () => {
    const asks = { ...rangeOf({ start, end }), range, diff, cal, until, override };
    return apiToValues(await apiS.ask('GET appointments/clone', asks, { within: LONGEST_SAVE }));
  });
