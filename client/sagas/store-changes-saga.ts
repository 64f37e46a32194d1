import { isTempPatientId } from 'shared/cleverData';
import type { UiMessage } from 'shared/md';
import { all, call, delay, fork, put, select, spawn, take } from 'typed-redux-saga';
import config from '#configs/saga';
import { forgiveMinorErrors } from '#libs/errors';
import { qvSafeNet } from '#libs/journal';
import { allIdsOf, isSameRecord } from '#libs/record-ids';
import { reduxChangeKeyToRef } from '#libs/ref-helpers';
import { dispatch } from '#libs/store';
import { serNavigateTo } from '#reducers/app';
import { redAddUiMessage, selMessagesItems } from '#reducers/messages';
import {
  redCleanPatientData,
  sagaCreatePatientDone,
  selAllLoadedPatients,
  selCurrentPatientId,
  serCreatePatient,
  serDecideRefused,
  serSwitchCurrentPatient,
} from '#reducers/patient';
import type { Action } from '#reducers/slice';
import {
  redStoreChangeProcessed,
  redStoreChangeSave,
  redStoreDismissChange,
  sagaStoreForceProcessing,
  selReduxStoreChanges,
  type serDisposePatientNow,
  serStoreProcessChanges,
} from '#reducers/store-changes';
import { findLiveModel, type StoreModel } from '#resources/models/live';
import { findRecord, getMdModelHandler, recordKey, whoWaitsFor } from '#resources/models/records';
import UiMsg from '#resources/UiMsg';
import { forgetUnanswered, isUnanswered, postToMd, refusalOf } from '#sagas/apis/md-post';
import { hasUnsentAppointments, workSendAppointments } from '#sagas/appointment-sagas';
import { joinVersions } from '#sagas/patient/colleagues';
import {
  debounceWorkerLeading,
  dispatchErrorMessage2Ui,
  handlePostToMdErrorResponse,
  type SerialMap,
  workPushEditorsToModel,
} from '#sagas/saga-helpers';
import { untilPause } from '#services/dialogs';

const { debounce, modusOperandi } = config;

/** The user learns that a record isn't saved. When it never will be, he is asked what is to become of it, once he pauses. */
function* tellUnsaved(id: string, failure: unknown): Generator<unknown, void> {
  const ref = reduxChangeKeyToRef(id);
  const record = getMdModelHandler(ref)?.data;
  if (record && !forgiveMinorErrors(failure)) yield* call(qvSafeNet, 'unsaved', { ref, record }, record.id);
  const isRefused = refusalOf(id) !== undefined;
  const decide = () => dispatch(serDecideRefused({ id, isAsked: true }));
  yield* handlePostToMdErrorResponse(id, failure, isRefused ? decide : undefined);
  if (!isRefused) return;
  yield* spawn(function* askLater() {
    yield* call(untilPause);
    yield* put(serDecideRefused({ id }));
  });
}

/**
 * Saves a record and shows how it went. Its change is done only when the server took what the user sees: one made while the
 * save was under way stays pending, and so does one that only the live model knows when the stored record was sent. Answers
 * whether a workflow may go on.
 */
export function* saveRecord(refKey: string, model?: StoreModel): Generator<unknown, boolean> {
  const ref = reduxChangeKeyToRef(refKey);
  const record = recordKey(ref);
  const changes = Object.entries(yield* select(selReduxStoreChanges));
  const pending = changes.filter(([id]) => id === refKey || recordKey(reduxChangeKeyToRef(id)) === record);

  let outcome = yield* postToMd(refKey, model);
  if (outcome !== true && (yield* joinVersions(ref, outcome.err))) outcome = yield* postToMd(refKey, model);
  if (outcome !== true) {
    yield* tellUnsaved(refKey, outcome.err);
    return forgiveMinorErrors(outcome.err);
  }
  const found = findRecord(ref);
  if (!found) return true; // there was nothing to send
  for (const id of new Set([refKey, ...pending.map(([each]) => each)])) yield* dispatchErrorMessage2Ui(id);
  if (model && findLiveModel(found.ref)) return true;
  for (const [id, { changed }] of pending) yield* put(redStoreChangeProcessed({ id, changed }));
  return true;
}

/** Whether a pass was asked for by itself and none has begun since: behind a server that hangs they would pile up. */
let isAsked = false;

/**
 * Sends every pending change to the server, one record after another, and then what the entries say of appointments. What fails
 * stays pending: a later change, a failure or another open patient must not drop what the doctor wrote.
 */
export function* workSerStoreProcessChanges(): Generator<unknown, void> {
  isAsked = false;
  for (const id of Object.keys(yield* select(selReduxStoreChanges))) {
    // The one before may have been the same record under its earlier id, or the user gave the change up.
    if (!Object.hasOwn(yield* select(selReduxStoreChanges), id)) continue;
    try {
      yield* saveRecord(id);
    } catch (error) {
      console.error(`${id} could not be saved`, error);
    }
  }
  yield* workSendAppointments();
}

/** Drops the loaded patients who are neither open nor have anything left to be saved. */
export function* workCleanPatientStore(): Generator<unknown, void> {
  const state = yield* select();
  const changed = Object.keys(selReduxStoreChanges(state)).flatMap((key) => allIdsOf(reduxChangeKeyToRef(key).primId ?? ''));
  const kept = new Set([selCurrentPatientId(state), ...changed]);
  for (const id of Object.keys(selAllLoadedPatients(state))) {
    if (!kept.has(id) && !isTempPatientId(id)) yield* put(redCleanPatientData(id));
  }
}

/** Gives up the pending changes of an entry or of an accounting copy. */
export function* workStoreDropChanges({ secId }: { readonly secId: string }): Generator<unknown, void> {
  for (const id of Object.keys(yield* select(selReduxStoreChanges))) {
    if (isSameRecord(reduxChangeKeyToRef(id).secId, secId)) yield* put(redStoreDismissChange({ id }));
  }
}

// --- Leaving the open patient ---------------------------------------------------------------------------------------

/** The workers that leave a patient; they run at once, inside the turn of whoever calls. */
interface Leaving {
  /** Answers false when what is open could not be saved. */
  readonly workSerSwitchCurrentPatient: (action: ReturnType<typeof serSwitchCurrentPatient>) => Generator<unknown, unknown>;
  readonly workSerNavigateTo: (action: ReturnType<typeof serNavigateTo>) => Generator<unknown, unknown>;
}

/** A new patient can't be saved without his code. The user may give him up. */
function offerToCancelPatient(dispatch: (action: Action) => unknown): UiMsg {
  const cancel = (dialog: unknown) => {
    dispatch(serSwitchCurrentPatient({ patientId: null, ignoreError: true, dismissChange: {} }));
    dispatch(serNavigateTo({ route: 'home' }));
    (dialog as { ok(): void }).ok();
  };
  const actions = [{ code: 'cancel-patient', title: 'Potvrdiť', focus: true, execute: cancel }];
  return new UiMsg({ actions })
    .text('Pacient nebol vytvorený.<br>Kliknutím na tlačitko "Potvrdiť" zrušíte vytváranie pacienta a údaje nebudú uložené.')
    .key('patientBeingCreatedNow:cancel')
    .important()
    .dialog({ only: true, hasCancel: false });
}

const isCodeMissing = ([key, { errorDetails }]: [string, UiMessage]) =>
  key.startsWith('patient_p-') && Object.hasOwn(errorDetails ?? {}, 'code');

/** Makes the worker that closes the open patient; the workflow of patients gives the steps. */
export const disposePatient = ({ workSerSwitchCurrentPatient, workSerNavigateTo }: Leaving) =>
  function* workSerDisposePatientNow({ payload }: ReturnType<typeof serDisposePatientNow>): Generator<unknown, void> {
    const { _from = 'disposePatientNow', forceNavigate = false, ignoreError = false, dismissChange } = payload ?? {};
    if (dismissChange) yield* put(redStoreDismissChange(dismissChange));
    else {
      yield* workPushEditorsToModel({ ref: _from });
      const left = yield* workSerSwitchCurrentPatient(serSwitchCurrentPatient({ patientId: null, ignoreError, _from }));
      if (left === false && forceNavigate && !ignoreError) {
        const isNew = isTempPatientId(yield* select(selCurrentPatientId));
        const params = { mode: isNew ? 'demographics' : 'history' };
        yield* workSerNavigateTo(serNavigateTo({ route: 'patient', params }));
        const messages = Object.entries(yield* select(selMessagesItems));
        if (isNew && messages.some(isCodeMissing)) yield* put(redAddUiMessage(offerToCancelPatient(dispatch).payload));
        return;
      }
    }
    yield* workCleanPatientStore();
  };

// --- When changes are saved -----------------------------------------------------------------------------------------

function* requestPass(): Generator<unknown, void> {
  if (modusOperandi.strictlySerial) yield* put(serStoreProcessChanges());
  else yield* workSerStoreProcessChanges();
}

/** What could not be delivered is sent again by itself: nobody may touch the page any more before the server is back. */
function* watchUnanswered(): Generator<unknown, never> {
  while (true) {
    yield* delay(debounce.watchForChangesToSaveToMd.timeout);
    const isUnsent = Object.keys(yield* select(selReduxStoreChanges)).some(isUnanswered) || hasUnsentAppointments();
    if (isAsked || !isUnsent) continue;
    isAsked = true;
    yield* requestPass();
  }
}

function* watchDismissed(): Generator<unknown, never> {
  while (true) {
    const { payload } = yield* take(redStoreDismissChange);
    if (!payload?.id) continue;
    forgetUnanswered(payload.id);
    whoWaitsFor(reduxChangeKeyToRef(payload.id))(false);
  }
}

/** While a patient is being created, the store holds what no other state speaks of yet. */
function* watchCleaning(): Generator<unknown, never> {
  let isCreating = false;
  const watchCreation = function* () {
    while (true) {
      const { type } = yield* take([serCreatePatient.type, sagaCreatePatientDone.type]);
      isCreating = type === serCreatePatient.type;
    }
  };
  yield* fork(watchCreation);
  while (true) {
    yield* delay(debounce.watchCleanPatientStore);
    if (!isCreating) yield* workCleanPatientStore();
  }
}

export const serialMap: SerialMap = { [serStoreProcessChanges.type]: workSerStoreProcessChanges };

/** Changed records are saved once the user has paused for a moment. */
const watchChanges = () =>
  debounceWorkerLeading([sagaStoreForceProcessing, redStoreChangeSave], requestPass, undefined, debounce.watchForChangesToSaveToMd.signal);

export default function* watchStoreChanges(): Generator<unknown, void> {
  yield* requestPass(); // for what changed before
  yield* all([call(watchChanges), call(watchUnanswered), call(watchDismissed), call(watchCleaning)]);
}
