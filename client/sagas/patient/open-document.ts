import { patientModes } from 'shared/cs/entries';
import { call, put, select } from 'typed-redux-saga';
import { extendError, isGone } from '#libs/errors';
import { buildRefKey } from '#libs/ref-helpers';
import type { serOpenDocById } from '#reducers/app';
import { selPreferredPatientMode } from '#reducers/current-user';
import { redAddUiMessage } from '#reducers/messages';
import type { PatientMode } from '#reducers/patient';
import { serSwitchCurrentPatient } from '#reducers/patient';
import { redStoreDismissChange } from '#reducers/store-changes';
import { findStoreKey } from '#resources/models/records';
import { mdFetchDoc } from '#sagas/apis/md-patient';
import type { CallerRef } from '#sagas/application-sagas';
import { workMarkInHistory } from '#sagas/patient/history';
import { workPushModelsToMd, workPushModelsToStore } from '#sagas/patient/push-models';
import { workSerSwitchCurrentPatient } from '#sagas/patient/switch-patient';
import { handleErrorFromSaga, workPushEditorsToModel } from '#sagas/saga-helpers';
import { workCleanPatientStore } from '#sagas/store-changes-saga';
import { Busy } from '#services/Busy';

function* prepareForDocument({ dismissChange }: ReturnType<typeof serOpenDocById>['payload']): Generator<unknown, void> {
  if (dismissChange) {
    yield* put(redStoreDismissChange(dismissChange));
    yield* workCleanPatientStore();
    return;
  }
  const ref: CallerRef = { ref: 'workSagaOpenDocById' };
  yield* workPushEditorsToModel(ref);
  yield* workPushModelsToMd(true, { patient: true }, ref);
  yield* workPushModelsToStore(ref);
}

/** Opens the patient or entry that the server has under the id. */
export function* workSerOpenDocById({ payload }: ReturnType<typeof serOpenDocById>): Generator<unknown, void> {
  const { docId, targetMode } = payload;
  yield* prepareForDocument(payload);
  Busy.on();
  try {
    const found = yield* call(mdFetchDoc, docId);
    if ('err' in found) {
      const unknown = { details: { message: 'neznámy objekt' } };
      const failure = isGone(found.err) ? yield* call(extendError, found.err, unknown) : found.err;
      yield* handleErrorFromSaga(buildRefKey('open-doc', docId), failure);
      return;
    }
    const place =
      found.loopbackModel === 'patient'
        ? { patientId: found.id }
        : found.loopbackModel === 'hr' && found.patientId && { patientId: found.patientId, sessionId: found.id };
    if (!place) {
      yield* put(redAddUiMessage({ text: 'neznamy objekt' }));
      return;
    }
    const changeMode = (targetMode as PatientMode | undefined) ?? (yield* select(selPreferredPatientMode));
    // At once, and not behind what is queued: who has chosen the next patient meanwhile isn't led back from him.
    yield* workSerSwitchCurrentPatient(serSwitchCurrentPatient({ ...place, changeMode, allowEditClosed: false }));
    // The user may have gone on in the history since he opened the same entry before.
    const entry = place.sessionId && findStoreKey(place.patientId, place.sessionId);
    if (entry && changeMode === patientModes.MODE_HISTORY) yield* workMarkInHistory(entry);
  } finally {
    Busy.off();
  }
}
