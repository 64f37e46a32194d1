import evaluators from 'jexl';
import { dateDifference } from 'shared/dates';
import { globalState } from '#libs/store';
import { selCurrentPatient, selCurrentPatientSessionId, selCurrentPatientSessionsItemsNotDeleted } from '#reducers/patient';

/** Evaluates what users write into templates. */
export const expressions = new evaluators.Jexl();

const COMPARISON = 20;
expressions.addBinaryOp('_=', COMPARISON, (one, other) => (one as string).toLowerCase() === (other as string).toLowerCase());

/** What expressions know of the open patient, or nothing when none is open. */
export function getCurrentPatientContext() {
  const state = globalState();
  const patient = selCurrentPatient(state);
  if (!patient) return undefined;
  const { billTo, birthDate, gender } = patient;
  const entries = Object.fromEntries(selCurrentPatientSessionsItemsNotDeleted(state));
  return {
    sessionId: selCurrentPatientSessionId(state),
    zp: billTo,
    vek: birthDate ? dateDifference(new Date(), new Date(birthDate), 'Y') : undefined,
    pohlavie: gender,
    sessions: entries,
    dekurzy: entries,
  };
}
