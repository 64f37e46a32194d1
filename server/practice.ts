import type { HelloAnswer } from 'shared/md';
import type { Accounts } from '#accounts';
import type { Appointments } from '#appointments';
import type { Attachments } from '#attachments';
import type { CodeLists } from '#code-lists';
import type { Database } from '#database';
import type { bookingService } from '#demo/bookings';
import type { ticketQueues } from '#demo/queues';
import type { Log } from '#log';
import type { Outbox } from '#outbox';
import type { OutsideWork } from '#outside-work';
import type { Pages } from '#pages';
import type { PatientInfos } from '#patient-infos';
import type { Push } from '#push';
import type { Records } from '#records';
import type { Reminders } from '#reminders';
import type { Counters } from '#replication/counters';
import type { ReplicationStore } from '#replication/store';
import type { FindInsurances } from '#social-insurance';

/** What every family of routes works with. */
export interface Practice {
  /** The name under which the server announces itself. */
  readonly name: string;
  readonly version: string;
  /** What the practice has for a desktop program, given by name and version, to update itself with. */
  upgrade(program: string | undefined): HelloAnswer['upgrade'];
  readonly db: Database;
  readonly accounts: Accounts;
  readonly records: Records;
  readonly codeLists: CodeLists;
  readonly appointments: Appointments;
  readonly attachments: Attachments;
  readonly patientInfos: PatientInfos;
  readonly pages: Pages;
  readonly reminders: Reminders;
  /** The databases that clients replicate. */
  readonly replicas: ReplicationStore;
  /** Ticket numbers of the waiting rooms. */
  readonly counters: Counters;
  readonly push: Push;
  readonly outbox: Outbox;
  readonly outsideWork: OutsideWork;
  readonly socialInsurance: FindInsurances;
  /** Only a made-up practice has a queue-ticket service. */
  readonly tickets: ReturnType<typeof ticketQueues> | undefined;
  /** Nor has a real one a calendar in which patients book. */
  readonly bookings: ReturnType<typeof bookingService> | undefined;
  readonly log: Log;
  /** Aborted when the practice is closed. */
  readonly ending: AbortSignal;
}
