import type { Appointment } from 'shared/md';
import type { DateRange, sagaCloneAppointments } from '#reducers/appointments';
import { apiToValues, orError } from '#sagas/apis/api-helpers';
import { apiS, path } from '#services/endpoints';

/** "session": made by an entry's appointment section. "calendar": made in the calendar. */
export type AppointmentSource = 'session' | 'calendar';

interface StoredAppointment extends Appointment {
  readonly id?: string;
  /** The appointment's own id inside an entry. */
  readonly objId?: string;
  readonly section?: { readonly obj?: readonly { readonly props?: { readonly objId?: string } }[] };
}

const objIdOf = ({ section }: StoredAppointment) => section?.obj?.[0]?.props?.objId;

const rangeOf = ({ start, end }: DateRange) => ({ dateFrom: start.toISOString(), dateTo: end.toISOString() });

export const mdFetchAppointment = (id: string) =>
  orError(async () => apiToValues(await apiS.find<StoredAppointment>(path`appointments/${id}`)));

export const mdFetchAppointments = (range: DateRange, patientData = false) =>
  orError(async () =>
    (await apiS.find<readonly StoredAppointment[]>(path`appointments/query`, { ...rangeOf(range), patientData })).map(apiToValues),
  );

export const mdFetchPlannedVv = (patientId: string) =>
  orError(async () =>
    apiToValues(
      await apiS.find<Readonly<Record<string, { readonly count: number; readonly title: string }>>>(path`appointments/planned-vv`, {
        patientId,
      }),
    ),
  );

/** Stores an appointment; a new one gets its id. */
export const mdUpsertAppointment = (appointment: StoredAppointment, source: AppointmentSource, within?: number) =>
  orError(async () => {
    if (source === 'session') {
      const { id } = await apiS.update<{ id: string }>(path`appointments/session/${objIdOf(appointment)}`, appointment, within);
      return apiToValues({ ...appointment, id });
    }
    if (appointment.id) {
      await apiS.update(path`appointments/calendar/${appointment.id}`, appointment, within);
      return apiToValues(appointment);
    }
    const { id } = await apiS.post<{ id: string }>(path`appointments/calendar`, appointment, within);
    return apiToValues({ ...appointment, id });
  });

/** Deletes an appointment; with `sync` also the section of the entry that made it. False: it was never stored. */
export const mdDeleteAppointment = (appointment: StoredAppointment, source: AppointmentSource, sync = false, within?: number) =>
  orError(async () => {
    const id = appointment.id || appointment.objId || objIdOf(appointment);
    if (!id) return false;
    await apiS.destroy(path`appointments/${source}/${id}/${sync ? 1 : 0}`, undefined, within);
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
    apiToValues(await apiS.find<object>(path`appointments/clone`, { ...rangeOf({ start, end }), range, diff, cal, until, override })),
  );
