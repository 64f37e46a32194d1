import type { DekurzJSON } from '../entry-json.ts';
import type { Nothing } from '../requests.ts';

// Reminders that the practice sends to its patients by itself.

/** A reminder as administrators set it up. */
export interface NewTask {
  readonly kind: string;
  readonly title: string;
  /** Calendars and types of the appointments to remind of. */
  readonly cals?: readonly string[];
  readonly types?: readonly string[];
  /** Packages of services, of whose end it reminds. */
  readonly baliky?: readonly string[];
  readonly daysInAdvance: number;
  /** The time of day at which it goes out: a moment whose day doesn't matter, or "HH:mm". */
  readonly time: string;
  /** Empty: as the patient wants to be reached. */
  readonly commType?: '' | 'email' | 'sms' | 'emailsms';
  /** What it says: the template as it was when the task was set up, or took it over again. */
  readonly template?: { readonly _id: string; readonly title?: string; readonly data?: DekurzJSON };
  /** The identity of who set it up. */
  readonly identity?: string;
}

export interface Task extends NewTask {
  /** Its key on the server. */
  readonly _fn: string;
  /** The company whose administrators set it up; old ones have none, and are everybody's. */
  readonly ico?: string;
  readonly lastRun?: string;
  readonly disable?: boolean;
}

/** Names a task by its key. */
export interface NamedTask {
  readonly fn: string;
}

export interface TaskRequests {
  'GET tasks/list': { asks: Nothing; answers: readonly Task[] };
  'POST tasks/create-task': { asks: { readonly data: NewTask }; answers: Task };
  /** The task keeps the template as it was; this takes it over as it is now. */
  'POST tasks/update-template': { asks: NamedTask; answers: Nothing };
  'PUT tasks/toggle-disable': { asks: NamedTask; answers: { readonly disable: boolean } };
  'DELETE tasks/delete-task': { asks: NamedTask; answers: Nothing };
}
