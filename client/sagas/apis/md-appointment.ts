import type { Appointment } from 'shared/md';
import type { DateRange, sagaCloneAppointments } from '#reducers/appointments';
import { apiToValues, orError } from '#sagas/apis/api-helpers';
import { apiS, path } from '#services/endpoints';

/** Milliseconds after which a silent server is given up: the user goes on, and hears of it. */
const LONGEST_READ = 30_000;
const LONGEST_SAVE = 60_000;

/** "session": made by an entry's appointment section. "calendar": made in the calendar. */
export type AppointmentSource = 'session' | 'calendar';

interface StoredAppointment extends Appointment {
  readonly id?: string;
  /** The appointment's own id inside an entry. */
  readonly objId?: string;
  /** The entry that has it. */
  readonly hrId?: string | undefined;
  readonly section?: { readonly obj?: readonly { readonly props?: { readonly objId?: string } }[] };
}

const objIdOf = ({ section }: StoredAppointment) => section?.obj?.[0]?.props?.objId;

const rangeOf = ({ start, end }: DateRange) => ({ dateFrom: start.toISOString(), dateTo: end.toISOString() });

export const mdFetchAppointment = (id: string) =>
  orError(async () => apiToValues(await apiS.find<StoredAppointment>(path`appointments/${id}`, {}, LONGEST_READ)));

export const mdFetchAppointments = (range: DateRange, patientData = false) =>
  orError(async () =>
    (await apiS.find<readonly StoredAppointment[]>(path`appointments/query`, { ...rangeOf(range), patientData }, LONGEST_READ)).map(
      apiToValues,
    ),
  );

export const mdFetchPlannedVv = (patientId: string) =>
  orError(async () =>
    apiToValues(
      await apiS.find<Readonly<Record<string, { readonly count: number; readonly title: string }>>>(
        path`appointments/planned-vv`,
        { patientId },
        LONGEST_READ,
      ),
    ),
  );

/** Stores an appointment; a new one gets its id. */
export const mdUpsertAppointment = (appointment: StoredAppointment, source: AppointmentSource) =>
  orError(async () => {
    if (source === 'session') {
      const { id } = await apiS.update<{ id: string }>(path`appointments/session/${objIdOf(appointment)}`, appointment, LONGEST_SAVE);
      return apiToValues({ ...appointment, id });
    }
    if (appointment.id) {
      await apiS.update(path`appointments/calendar/${appointment.id}`, appointment, LONGEST_SAVE);
      return apiToValues(appointment);
    }
    const { id } = await apiS.post<{ id: string }>(path`appointments/calendar`, appointment, LONGEST_SAVE);
    return apiToValues({ ...appointment, id });
  });

/** Deletes an appointment; with `sync` also the section of the entry that made it. False: it was never stored. */
export const mdDeleteAppointment = (appointment: StoredAppointment, source: AppointmentSource, sync = false) =>
  orError(async () => {
    const id = appointment.id || appointment.objId || objIdOf(appointment);
    if (!id) return false;
    const { hrId } = appointment;
    await apiS.destroy(path`appointments/${source}/${id}/${sync ? 1 : 0}`, hrId ? { hrId } : undefined, LONGEST_SAVE);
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
  orError(async () =>
    apiToValues(
      await apiS.find<object>(path`appointments/clone`, { ...rangeOf({ start, end }), range, diff, cal, until, override }, LONGEST_SAVE),
    ),
  );
