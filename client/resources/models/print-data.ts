import type { IdentityInfo } from 'shared/md';
import { buildRef } from '#libs/ref-helpers';
import { globalState } from '#libs/store';
import { pushEditorsToModel } from '#libs/view-models';
import { type CurrentUserState, selCurrentUser, selCurrentUserIdentity } from '#reducers/current-user';
import { selCurrentPatientId, selCurrentPatientSessionId } from '#reducers/patient';
import { getMdModelHandler } from '#sagas/apis/md-post';

/** What prints, devices and outside services are given to work with. */
export interface PrintData {
  /** The open patient. */
  readonly p: object | null;
  /** His open entry. */
  readonly s: object | null;
  readonly u: Omit<CurrentUserState, 'identities'> & { readonly identity: IdentityInfo | undefined };
}

/** The open patient and entry as the user sees them, with all that isn't saved yet. */
export function currentDataForPrint(): PrintData {
  pushEditorsToModel();
  const state = globalState();
  const { identities: _identities, ...user } = selCurrentUser(state);
  const patientId = selCurrentPatientId(state);
  const entryId = selCurrentPatientSessionId(state);
  return {
    p: (patientId && getMdModelHandler(buildRef('patient', patientId))?.data) || null,
    s: (patientId && entryId && getMdModelHandler(buildRef('session', patientId, entryId))?.data) || null,
    u: { ...user, identity: selCurrentUserIdentity(state)?.info },
  };
}
