// What pages ask of the data server. Both ends take their types from here: who renames a field here is told where it is used.

import type { AccountRequests } from './requests/accounts.ts';
import type { AppointmentRequests } from './requests/appointments.ts';
import type { CapitationRequests } from './requests/capitation.ts';
import type { EntryRequests } from './requests/entries.ts';
import type { FileRequests } from './requests/files.ts';
import type { InvoiceRequests } from './requests/invoices.ts';
import type { MonthRequests } from './requests/months.ts';
import type { PatientRequests } from './requests/patients.ts';
import type { PracticeRequests } from './requests/practice.ts';
import type { RepairRequests } from './requests/repairs.ts';
import type { ReportRequests } from './requests/reports.ts';
import type { SearchRequests } from './requests/search.ts';
import type { TaskRequests } from './requests/tasks.ts';
import type { TransferRequests } from './requests/transfers.ts';
import type { WaitingRoomRequests } from './requests/waiting-room.ts';

/**
 * By method and path, where `:id` stands for one part of it: what the request `asks` with, and what the server `answers`. Members that
 * only one end reads are left open.
 */
export interface Requests
  extends AccountRequests,
    AppointmentRequests,
    CapitationRequests,
    EntryRequests,
    FileRequests,
    InvoiceRequests,
    MonthRequests,
    PatientRequests,
    PracticeRequests,
    ReportRequests,
    RepairRequests,
    SearchRequests,
    TaskRequests,
    TransferRequests,
    WaitingRoomRequests {}

/** Nothing: a request that needs no more than its path, or an answer that only says that it is done. */
export type Nothing = Readonly<Record<string, never>>;

export type RequestName = keyof Requests;
export type Asks<Name extends RequestName> = Requests[Name]['asks'];
export type Answers<Name extends RequestName> = Requests[Name]['answers'];

/** What stands behind the colons of a path. */
export type PathParts<Name extends string> = Name extends `${string}:${infer Part}/${infer Rest}`
  ? Part | PathParts<Rest>
  : Name extends `${string}:${infer Part}`
    ? Part
    : never;

/** What somebody has sent, under the names that are known, until it has been looked at. */
export type Unchecked<Sent> = Sent extends undefined | null
  ? undefined
  : Sent extends readonly unknown[]
    ? unknown
    : Sent extends object
      ? { readonly [Member in keyof Sent]?: Unchecked<Sent[Member]> }
      : unknown;
