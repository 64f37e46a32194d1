import type { PatientRecord, ServerId } from '../records.ts';
import type { Nothing } from '../requests.ts';

// What waiting rooms ask beside their own documents.

/** An electronic sick leave that goes on. */
export interface ActiveSickLeave {
  readonly patientId: ServerId;
  /** The day of the patient's next check-up. */
  readonly trvanieDpn: string;
  readonly patientData?: { readonly [Member in 'title' | 'firstName' | 'lastName' | 'birthDate']?: PatientRecord[Member] | undefined };
}

export interface WaitingRoomRequests {
  /** Those with a check-up between two days, written YYYY-MM-DD. */
  'GET hrs/edpn-get-active': {
    asks: { readonly dateFrom: string; readonly dateTo: string; readonly patientData: boolean };
    answers: readonly ActiveSickLeave[];
  };
  /** All computers that show one of these waiting rooms fetch it anew. */
  'POST stacks/resync-stack': { asks: { readonly stackIds: readonly string[] }; answers: Nothing };
}
