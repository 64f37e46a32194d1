import { withoutSecrets } from 'shared/without-secrets';
import { serverIdOf } from '#libs/record-ids';
import { getHistoryFocusedSession } from '#libs/view-models';
import { selCurrentRoute, selPlugins, selUserOptions } from '#reducers/app';
import { selCurrentIdentityCode, selCurrentUser } from '#reducers/current-user';
import type { StoreState } from '#reducers/index';
import {
  selCurrentPatient,
  selCurrentPatientId,
  selCurrentPatientMode,
  selCurrentPatientSession,
  selCurrentPatientSessionId,
  selCurrentPatientSessionReportingId,
} from '#reducers/patient';
import { sessionDataModel } from '#resources/models/live';

const PREFS = [
  'hr_close_after',
  'disableModalNotifications',
  'dekurzRendererCurrent',
  'hr_show_recept_warning',
  'hr_close_confirm',
  'dataSync',
  'patientMode',
  'stack_prefs',
  'lvModifyEnabled',
  'dekurzRendererHistory',
];

/** Members that say which record it is, and of what kind. */
const NAMES = ['id', '_id', '@tempId', 'patientId', 'ownerId', 'originHrId', 'type', 'loopbackModel'];

/** How a record of a patient is built, without what it says of him: of every value only its type is left. */
export function shapeOf(value: unknown, name = ''): unknown {
  if (value === null || value === undefined) return null;
  if (Array.isArray(value)) return value.map((member) => shapeOf(member));
  if (value instanceof Date) return 'date';
  if (typeof value === 'object') return Object.fromEntries(Object.entries(value).map(([key, member]) => [key, shapeOf(member, key)]));
  return NAMES.includes(name) ? value : typeof value;
}

/** What the page works on, for a ticket of the support. Tickets leave the practice: nothing of a patient is in it, and no secret. */
export function ticketLog(state: StoreState): Readonly<Record<string, unknown>> {
  const user = selCurrentUser(state);
  const { prefs = {} } = user;
  const sessionId = selCurrentPatientSessionId(state);
  return withoutSecrets({
    serverVersion: user.serverVersion,
    uiVersion: user.ui?.version,
    currentUserName: user.userName,
    currentPatientId: selCurrentPatientId(state),
    currentPatient: shapeOf(selCurrentPatient(state)),
    currentSessionId: sessionId,
    currentSessionIdResolved: sessionId && serverIdOf(sessionId),
    storeHr: shapeOf(selCurrentPatientSession(state)),
    modelHr: sessionDataModel.refKey ? shapeOf(sessionDataModel.toJson()) : null,
    currentSessionReportingId: selCurrentPatientSessionReportingId(state),
    focusedSessionId: getHistoryFocusedSession(),
    currentUser: { ...user, _printSettings: shapeOf(user._printSettings) }, // what was typed into forms
    currentIdentity: selCurrentIdentityCode(state),
    userPrefs: Object.fromEntries(PREFS.filter((name) => name in prefs).map((name) => [name, prefs[name]])),
    currentRoute: selCurrentRoute(state),
    patientMode: selCurrentPatientMode(state),
    plugins: shapeOf(selPlugins(state)),
    userOptions: selUserOptions(state),
    dbgLog: '',
  }) as Readonly<Record<string, unknown>>;
}
