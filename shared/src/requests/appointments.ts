import type { DekurzSectionRecord } from '../entry-json.ts';
import type { Appointment } from '../md.ts';
import type { PatientRecord, ServerId } from '../records.ts';
import type { Nothing } from '../requests.ts';

// The calendar, and the appointments that entries make.

/** An appointment as the server has it. What it doesn't read itself it keeps as it came. */
export interface StoredAppointment extends Appointment {
  readonly id: string;
  /** When it was last changed. */
  readonly mt?: string;
  readonly start: string;
  readonly end?: string;
}

/** What an entry's section tells of its appointment. */
export interface AppointmentOfEntry {
  /** Its own id inside the entry. */
  readonly objId?: unknown;
  readonly patientId?: string | undefined;
  readonly hrId?: string | undefined;
  readonly section?: { readonly obj?: readonly DekurzSectionRecord[] };
  /** The version of the entry: the calendar may have changed it since. */
  readonly entryMt?: string;
}

/** What appointments are for, by the code of the performance. */
export type PlannedVv = Readonly<Record<string, { readonly count: number; readonly title: string }>>;

interface Period {
  readonly dateFrom: string;
  readonly dateTo: string;
}

export interface AppointmentRequests {
  'GET appointments/query': {
    asks: Period & { readonly patientData: boolean };
    answers: readonly (StoredAppointment & { readonly patientData?: PatientRecord })[];
  };
  /** What the patient's coming appointments are for. */
  'GET appointments/planned-vv': { asks: { readonly patientId: ServerId }; answers: PlannedVv };
  /** Copies the periods of a calendar `diff` days on; with `until` also into every period on the way there. */
  'GET appointments/clone': {
    asks: Period & {
      readonly range: 'month' | 'week' | 'day';
      readonly diff: number;
      readonly cal?: string | undefined;
      readonly until: boolean;
      /** In place of the periods that are there. */
      readonly override: boolean;
    };
    answers: { readonly copied: number };
  };
  /** By its id, or by its id inside an entry. */
  'GET appointments/:id': { asks: Nothing; answers: StoredAppointment };
  'POST appointments/calendar': { asks: Appointment; answers: StoredAppointment };
  'PUT appointments/calendar/:id': { asks: Appointment; answers: StoredAppointment };
  'PUT appointments/session/:objId': { asks: AppointmentOfEntry; answers: StoredAppointment };
  'DELETE appointments/byPatientId': { asks: { readonly patientId: ServerId }; answers: { readonly deleted: readonly string[] } };
  /** With `sync` the section of the entry that made it goes, too. */
  'DELETE appointments/:source/:id/:sync': {
    asks: {
      /** The entry whose section has gone. */
      readonly hrId?: ServerId;
    };
    answers: { readonly deleted: readonly string[] };
  };
}
