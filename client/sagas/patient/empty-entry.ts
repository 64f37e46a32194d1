import { patientModes } from 'shared/cs/entries';
import type { ServerId } from 'shared/records';
import { call, delay, put, select } from 'typed-redux-saga';
import config from '#configs/saga';
import { buildRef, buildRefKey } from '#libs/ref-helpers';
import { blurActiveElement, closeAllActiveDropdowns, focusEditorIfPossible, isInsideUiState } from '#libs/view-models';
import { selCurrentUser } from '#reducers/current-user';
import { redAddUiMessage } from '#reducers/messages';
import {
  redSwitchCurrentSession,
  type sagaEditorEmpty,
  selCurrentPatientId,
  selCurrentPatientMode,
  selCurrentPatientSessionId,
  selPatientReportingItems,
  selSession,
  serDevDeleteHrs,
  sessionKill,
  sessionReportingKill,
} from '#reducers/patient';
import { redSearchSaveUi } from '#reducers/search';
import { whileFrozen } from '#resources/models/freezing';
import { sessionDataModel, sessionReportingDataModel } from '#resources/models/live';
import { findStoreKey, whoWaitsFor } from '#resources/models/records';
import { EditorEmpty } from '#resources/navigation/components/dialogs/editor-empty.tsx';
import { mdDeleteHrs } from '#sagas/apis/md-patient';
import { handleErrorFromSaga } from '#sagas/saga-helpers';
import { workStoreDropChanges } from '#sagas/store-changes-saga';
import { veskAcl } from '#services/ability';
import { dialogActive, openDialog } from '#services/dialogs';

/** The current entry is gone; nothing of it may be saved any more. */
export function* leaveEntry(): Generator<unknown, void> {
  yield* put(redSwitchCurrentSession({ sessionId: false }));
  sessionDataModel.dispose();
  sessionReportingDataModel.dispose();
}

/** The accounting copies of a deleted entry went with it. */
function* dropCopies(patientId: string, entryId: ServerId): Generator<unknown, void> {
  for (const [sessionId, { originHrId }] of Object.entries(yield* select(selPatientReportingItems, patientId))) {
    if (originHrId !== entryId) continue;
    yield* workStoreDropChanges({ secId: sessionId });
    yield* put(sessionReportingKill({ patientId, sessionId }));
  }
}

/**
 * Deletes entries for good: on the server first, and only then here. Answers whether all are gone; what the server still has
 * stays as it is.
 */
export function* deleteEntries(patientId: string, sessionIds: readonly string[]): Generator<unknown, boolean> {
  const refKey = buildRefKey('patient', patientId);
  const user = yield* select(selCurrentUser);
  const ids = new Map<string, string>();
  for (const sessionId of sessionIds) {
    const key = findStoreKey(patientId, sessionId);
    const entry = key ? yield* select(selSession, patientId, key) : undefined;
    if (!key || !entry) continue;
    if (!veskAcl('delete', entry, user)) {
      yield* handleErrorFromSaga(refKey, new Error('Nemáte práva zmazať tento dekurz.'));
      return false;
    }
    ids.set(key, entry.id ?? key);
  }
  const outcome = yield* call(mdDeleteHrs, [...ids.values()]);
  const failure = 'err' in outcome ? outcome : undefined;
  for (const [sessionId, id] of ids) {
    if (failure && !failure.deleted.includes(id)) continue;
    whoWaitsFor(buildRef('session', patientId, sessionId))(true); // the user doesn't want what stood in it
    yield* workStoreDropChanges({ secId: sessionId });
    yield* dropCopies(patientId, id);
    if (sessionId === (yield* select(selCurrentPatientSessionId))) yield* leaveEntry();
    yield* put(sessionKill({ patientId, sessionId }));
  }
  yield* handleErrorFromSaga(refKey, failure?.err);
  return !failure;
}

const answers = [
  { id: 'cancel', title: 'Nie', focus: true },
  { id: 'delete', title: 'Áno' },
];

type EmptyEntry = ReturnType<typeof sagaEditorEmpty>['payload'];

/** The question that the user has before him. */
let question: { readonly about: EmptyEntry; readonly answer: Promise<boolean | undefined> } | undefined;
export const entryInQuestion = (): EmptyEntry | undefined => question?.about;

/** Opening a patient is several steps in the queue: who has just said no to the first is not asked again by the others. */
const SAME_REQUEST = 500;
let keptAt = 0;

/**
 * Asks whether an entry without content is to be deleted. Several workflows may come upon it at once: one answer holds for all.
 * Answers nothing when it is no time to ask.
 */
function* ask(about: EmptyEntry): Generator<unknown, boolean | undefined> {
  const asked = question;
  if (asked) return yield* call(() => asked.answer);
  if (Date.now() - keptAt < SAME_REQUEST) return false;
  if (isInsideUiState('workSerDeleteHrs') || dialogActive()) return undefined;
  let isUnwanted: boolean | undefined;
  let settle = () => {};
  const answer = new Promise<boolean | undefined>((resolve) => {
    settle = () => resolve(isUnwanted);
  });
  question = { about, answer };
  const dialog = function* () {
    blurActiveElement();
    yield* delay(config.safeDelay); // a list that opens just now is closed too
    closeAllActiveDropdowns();
    const { output } = yield* call(() => openDialog(EditorEmpty, { title: 'Prázdny dekurz', actions: answers }, true));
    isUnwanted = output?.id === 'delete';
    if (!isUnwanted) keptAt = Date.now();
    yield* put(redSearchSaveUi({ isOpen: false }));
    yield* put(redAddUiMessage({ id: about.messageId, text: true }));
    return isUnwanted;
  };
  try {
    return yield* whileFrozen('question', dialog, [sessionDataModel]);
  } finally {
    question = undefined;
    settle();
  }
}

/**
 * An entry without content can't be saved: the user deletes it, or goes back to it. Answers whether he wants it deleted. A workflow
 * that can't go on before (`justDeleteHr`) gets it deleted at once; else its turn comes in the queue.
 */
export function* workSagaEditorEmpty({ payload }: ReturnType<typeof sagaEditorEmpty>): Generator<unknown, boolean | undefined> {
  const { sessionId, justDeleteHr } = payload;
  const isUnwanted = yield* ask(payload);
  if (isUnwanted === false) setTimeout(focusEditorIfPossible, config.safeDelay);
  if (!isUnwanted) return isUnwanted;
  const patientId = yield* select(selCurrentPatientId);
  if (justDeleteHr) return patientId !== null && (yield* deleteEntries(patientId, [sessionId]));
  const redirectToHistory = (yield* select(selCurrentPatientMode)) !== patientModes.MODE_SPLIT;
  yield* put(serDevDeleteHrs({ hrIds: [sessionId], redirectToHistory, silent: true }));
  return true;
}
