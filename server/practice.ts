import type { Accounts } from '#accounts';
import type { Database } from '#database';
import type { Log } from '#log';
import type { Push } from '#push';

/** What every family of routes works with. */
export interface Practice {
  /** The name under which the server announces itself. */
  readonly name: string;
  readonly version: string;
  readonly db: Database;
  readonly accounts: Accounts;
  readonly push: Push;
  readonly log: Log;
}
