import type { Accounts } from '#accounts';
import type { Database } from '#database';
import type { Log } from '#log';
import type { Outbox } from '#outbox';
import type { Push } from '#push';
import type { Records } from '#records';
import type { Counters } from '#replication/counters';

/** What every family of routes works with. */
export interface Practice {
  /** The name under which the server announces itself. */
  readonly name: string;
  readonly version: string;
  readonly db: Database;
  readonly accounts: Accounts;
  readonly records: Records;
  /** Ticket numbers of the waiting rooms. */
  readonly counters: Counters;
  readonly push: Push;
  readonly outbox: Outbox;
  readonly log: Log;
}
