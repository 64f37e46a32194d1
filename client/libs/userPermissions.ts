import { globalState } from '#libs/store';
import { selCiHasAnyRoles } from '#reducers/current-user';
import type { SessionRecord } from '#reducers/patient/state';
import { veskAcl } from '#services/ability';

// What the user is offered. The data server checks again on its side.

export const canEditClosedSession = (entry: SessionRecord, state = globalState()): boolean => veskAcl('edit', entry, state.currentUser);
export const canCancelClosedSession = canEditClosedSession;
export const canDeleteHr = (entry: SessionRecord, state = globalState()): boolean => veskAcl('delete', entry, state.currentUser);
export const canHaveReporting = (): boolean => true;
export const canDeletePatient = (_patient: unknown): boolean => true;
export const hasRoleAdmin = (state = globalState()): boolean => selCiHasAnyRoles(state, 'admin');
export const canHaveAccountingDocument = (state = globalState()): boolean => selCiHasAnyRoles(state, ['admin', 'lekar']);
