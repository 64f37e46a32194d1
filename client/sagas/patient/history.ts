import { patientModes } from 'shared/cs/entries';
import { call, delay, put, select, spawn } from 'typed-redux-saga';
import { buildRef, buildRefKey, reduxChangeKeyToRef } from '#libs/ref-helpers';
import {
  redSetPageHistoryFocusSessionId,
  redSetPageHistoryShowYears,
  selRouteName,
  selTestFilterScopeByYears,
  serNavigateTo,
} from '#reducers/app';
import { selAvailableSessionFilterFlags, selPreferredPatientMode, selUserPrefs } from '#reducers/current-user';
import { redAddUiMessage } from '#reducers/messages';
import {
  redPatientOrganize,
  redSetFilterSessions,
  redSwitchCurrentSession,
  redToggleSessionExpanded,
  redUpsertPatient,
  type SessionRecord,
  sagaCalculatePatientBilance,
  sagaCalculatePatientSummary,
  type sagaNavigateToHr,
  selCurrentPatientId,
  selCurrentPatientMode,
  selCurrentPatientSessionId,
  selCurrentPatientSessionsCollection,
  selSeesSessionEditor,
  selSession,
  serFilterSessions,
  type serReloadPatientIfExists,
  serSwitchCurrentPatient,
  type ToggleExpanded,
} from '#reducers/patient';
import { selReduxStoreChanges } from '#reducers/store-changes';
import { findRecord } from '#resources/models/records';
import { mdFetchPatient } from '#sagas/apis/md-patient';
import { workSagaSafeFlushEditorsToStore, workSerNavigateTo } from '#sagas/application-sagas';
import { workPushModelsToMd, workPushModelsToStore } from '#sagas/patient/push-models';
import { handleErrorFromSaga } from '#sagas/saga-helpers';
import { Busy } from '#services/Busy';

// --- Reloading ------------------------------------------------------------------------------------------------------

/** The page gets the time to draw what came before the user works on. */
const PAGE_SETTLES = 500;

function* releaseSoon(): Generator<unknown, void> {
  yield* delay(PAGE_SETTLES);
  Busy.off();
}

/** Reads a loaded patient from the server again. Nothing is read over what could not be saved before. */
export function* workSerReloadPatientIfExists({ payload }: ReturnType<typeof serReloadPatientIfExists>): Generator<unknown, void> {
  const { onlyDemog } = payload;
  const patient = buildRef('patient', payload.patientId);
  if (!findRecord(patient)) return;
  const ref = { ref: 'workSerReloadPatientIfExists' };
  Busy.on();
  try {
    yield* put(redAddUiMessage({ text: 'Aktualizujem pacienta...', severity: 1, autoremove: 1000 }));
    if (yield* select(selSeesSessionEditor)) {
      const mode = (yield* select(selPreferredPatientMode)) || patientModes.MODE_HISTORY;
      yield* workSerNavigateTo(serNavigateTo({ route: 'patient', params: { mode } }), ref);
    }
    const isSaved = (yield* workPushModelsToMd(true, { patient: true }, ref)) === true;
    yield* workPushModelsToStore(ref);
    // With that a new patient has moved to the server's id.
    const patientId = findRecord(patient)?.ref.primId;
    if (!isSaved || !patientId) return;

    const loaded = yield* call(mdFetchPatient, patientId);
    if ('err' in loaded) {
      yield* handleErrorFromSaga(buildRefKey('patient', patientId), loaded.err);
      return;
    }
    const { patient: data, sessions, reportings } = loaded;
    yield* put(redUpsertPatient({ id: patientId, data, sessions: !onlyDemog && sessions, reportings }));
    const prepareNewSession = patientId === (yield* select(selCurrentPatientId)) && (yield* select(selSeesSessionEditor));
    if (prepareNewSession) yield* put(redSwitchCurrentSession({ sessionId: false }));
    yield* put(redPatientOrganize({ patientId, prepareNewSession }));
    yield* put(sagaCalculatePatientBilance({ patient: true, sessions: true }));
  } finally {
    yield* spawn(releaseSoon);
  }
}

// --- What the history shows -----------------------------------------------------------------------------------------

/** Shows one entry in full and all others closed, and brings it into view; or opens entries by the user's rule. */
export function* workHistoryExpandSessions({
  sessionId,
  autoChoice,
}: Pick<ToggleExpanded, 'sessionId' | 'autoChoice'>): Generator<unknown, void> {
  const patientId = yield* select(selCurrentPatientId);
  if (!patientId) return;
  if (typeof sessionId === 'string') {
    yield* put(redToggleSessionExpanded({ patientId }));
    yield* put(redToggleSessionExpanded({ patientId, sessionId, forceState: true }));
    yield* put(redSetPageHistoryFocusSessionId(sessionId));
  } else if (autoChoice) yield* put(redToggleSessionExpanded({ patientId, autoChoice }));
}

/** Has the history stand at an entry of the open patient, however old: what is printed or cancelled next is that one. */
export function* workMarkInHistory(sessionId: string): Generator<unknown, void> {
  const entry = yield* select(selSession, yield* select(selCurrentPatientId), sessionId);
  if (!entry) return;
  const { outOfScope, setShowYears } = yield* select(selTestFilterScopeByYears, entry);
  if (outOfScope) yield* put(redSetPageHistoryShowYears({ set: setShowYears }));
  yield* workHistoryExpandSessions({ sessionId });
}

/** Brings an entry of the open patient into view, wherever the user is. */
export function* workSagaNavigateToHR({ payload }: ReturnType<typeof sagaNavigateToHr>): Generator<unknown, void> {
  const { sessionId, forceMode } = payload;
  const patientId = yield* select(selCurrentPatientId);
  if (!patientId || !(yield* select(selSession, patientId, sessionId))) return;
  yield* workMarkInHistory(sessionId);
  const mode = yield* select(selCurrentPatientMode);
  const isHistoryShown =
    (yield* select(selRouteName)) === 'patient' && (mode === patientModes.MODE_HISTORY || mode === patientModes.MODE_SPLIT);
  if (!forceMode && isHistoryShown) return;
  const opening = serSwitchCurrentPatient({ patientId, changeMode: forceMode ?? patientModes.MODE_HISTORY });
  yield* put({ ...opening, place: { patientId } }); // who has chosen the next patient by then stays with him
}

// --- Filter by flags ------------------------------------------------------------------------------------------------

/**
 * Narrows the history to entries of a flag and those without any; without a flag it shows all again. What is being written or
 * waits to be saved is never held back.
 */
export function* workSerFilterSessions({ payload }: ReturnType<typeof serFilterSessions>): Generator<unknown, void> {
  const { flag = null, redraw } = payload;
  if (redraw) yield* workSagaSafeFlushEditorsToStore(undefined, { ref: 'workSerFilterSessions' });
  const { items, filterItems } = yield* select(selCurrentPatientSessionsCollection);
  const inWork = new Set(Object.keys(yield* select(selReduxStoreChanges)).map((key) => reduxChangeKeyToRef(key).secId));
  inWork.add((yield* select(selCurrentPatientSessionId)) ?? undefined);
  const all = Object.entries({ ...items, ...filterItems });
  const passes = ([key, { _flag: flags }]: [string, SessionRecord]) => !flag || !flags || (flags & flag.value) !== 0 || inWork.has(key);
  const shown = Object.fromEntries(all.filter(passes));
  const held = Object.fromEntries(all.filter((each) => !passes(each)));
  yield* put(redSetFilterSessions({ items: shown, filterItems: held, filterFlag: flag }));
  if (!redraw) return;
  yield* delay(0);
  yield* put(sagaCalculatePatientSummary({ patient: false, sessions: true, dbgRef: 'workSerFilterSessions' }));
}

/** A patient who is opened is shown through the filter that the user prefers. */
export function* workApplyDefaultSessionFilter(): Generator<unknown, void> {
  const flags = (yield* select(selAvailableSessionFilterFlags)) ?? [];
  const { defaultFilterFlag } = yield* select(selUserPrefs, 'history_prefs');
  const flag = flags.find((each) => (defaultFilterFlag ? each.value === Number(defaultFilterFlag) : each.default));
  if (flag) yield* workSerFilterSessions(serFilterSessions({ flag }));
}
