import { patientModes } from 'shared/cs/entries';
import { call, put, select } from 'typed-redux-saga';
import { createCbGotoPatient } from '#libs/callback-repo';
import { openPrompt } from '#libs/dialogs';
import { serNavigateTo } from '#reducers/app';
import {
  redPrepareNewHr,
  redSwitchCurrentSession,
  renderHrList,
  sagaPatientInfoRefresh,
  selCurrentPatientId,
  selCurrentPatientSession,
  selCurrentPatientSessionId,
  type serDevDeleteHrs,
  type serPrepareNewHr,
  serSwitchCurrentPatient,
  type serSwitchCurrentSession,
} from '#reducers/patient';
import type { CallerRef } from '#sagas/application-sagas';
import { workLeaveClosedEntry } from '#sagas/patient/closed-entry';
import { deleteEntries, findStoreKey } from '#sagas/patient/empty-entry';
import { workPushModelsToMd, workPushModelsToStore } from '#sagas/patient/push-models';
import { announce, workSerSwitchCurrentPatient } from '#sagas/patient/switch-patient';
import { workPushEditorsToModel } from '#sagas/saga-helpers';
import { Busy } from '#services/Busy';

/** Makes another entry of the open patient the current one. What can't be saved of the one before stays pending. */
export function* workSerSwitchCurrentSession(action: ReturnType<typeof serSwitchCurrentSession>): Generator<unknown, void> {
  const { sessionId, navigateTo } = action.payload;
  const ref: CallerRef = { ref: 'workSerSwitchCurrentSession' };
  yield* announce(action);
  yield* workPushModelsToMd(true, { patient: true }, ref);
  yield* workPushModelsToStore({}, ref);
  const key = sessionId && (yield* findStoreKey(yield* select(selCurrentPatientId), sessionId));
  if (sessionId && !key) return; // it is another patient's, or was deleted
  yield* put(redSwitchCurrentSession({ sessionId: key || false }));
  yield* workLeaveClosedEntry();
  if (navigateTo) yield* put(serNavigateTo(navigateTo as Parameters<typeof serNavigateTo>[0]));
}

/** Saves the open entry and begins a new one; as long as that one was never saved, it serves again. */
export function* workSerPrepareNewHr({ payload }: ReturnType<typeof serPrepareNewHr>): Generator<unknown, void> {
  const { targetMode, ...prepared } = payload ?? {};
  const ref: CallerRef = { ref: 'workSerPrepareNewHr' };
  if ((yield* workPushEditorsToModel(ref)) !== true) return;
  const current = yield* select(selCurrentPatientSession);
  const isUnused = current !== undefined && !current.id;
  const isSaved = (yield* workPushModelsToMd(true, {}, ref)) === true;
  yield* workPushModelsToStore({}, ref);
  if (!isSaved) return;
  if (!isUnused) yield* put(redPrepareNewHr(prepared));
  if (!prepared.switch || !targetMode) return;
  const { patientId, sessionId } = yield* select((state) => ({
    patientId: selCurrentPatientId(state),
    sessionId: selCurrentPatientSessionId(state),
  }));
  yield* call(createCbGotoPatient(patientId, targetMode, sessionId));
}

/** Leaves the open entry: the history is shown, and no entry is current. Answers false when it could not be saved. */
export function* workSerUnsetCurrentSession(): Generator<unknown, false | undefined> {
  const patientId = yield* select(selCurrentPatientId);
  return yield* workSerSwitchCurrentPatient(serSwitchCurrentPatient({ patientId, sessionId: false }));
}

const QUESTION = '<br><div class="row bold">Ste si istý, že chcete zmazať označené záznamy o vyšetrení?</div>';

/** Deletes entries of the open patient for good, and opens him again. */
export function* workSerDevDeleteHrs({ payload }: ReturnType<typeof serDevDeleteHrs>): Generator<unknown, void> {
  const { hrIds, silent, redirectToHistory } = payload;
  const patientId = yield* select(selCurrentPatientId);
  let isThere = false;
  for (const id of hrIds) isThere ||= (yield* findStoreKey(patientId, id)) !== undefined;
  if (!patientId || !isThere) return; // another patient was opened, or they are gone already
  if (!silent) {
    const question = { header: 'Zmazať vyšetrenie', focusCancel: true, body: renderHrList(hrIds) + QUESTION };
    if ((yield* call(openPrompt, question)).wasCancelled) return;
  }
  const ref: CallerRef = { ref: 'workSerDevDeleteHrs' };
  Busy.on();
  try {
    yield* workPushEditorsToModel(ref);
    yield* workPushModelsToStore({}, ref);
    if (!(yield* deleteEntries(patientId, hrIds))) return;
    yield* put(sagaPatientInfoRefresh());
    const changeMode = redirectToHistory ? patientModes.MODE_HISTORY : patientModes.MODE_SPLIT;
    yield* workSerSwitchCurrentPatient(serSwitchCurrentPatient({ patientId, changeMode, _from: ref.ref }));
  } finally {
    Busy.off();
  }
}
