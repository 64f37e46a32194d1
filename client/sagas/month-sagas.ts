import { escapeHtml } from 'shared/escape-html';
import { call, put, select } from 'typed-redux-saga';
import { extendError } from '#libs/errors';
import { buildRefKey } from '#libs/ref-helpers';
import { redAddUiMessage } from '#reducers/messages';
import { sagaSequenceChangeVars } from '#reducers/month';
import { selCurrentPatientId, selCurrentPatientSessionId } from '#reducers/patient';
import { mdPatchSequenceChangeVars } from '#sagas/apis/md-month';
import { handleErrorFromSaga, takeEach } from '#sagas/saga-helpers';

/** A number that was typed stands: its series goes on from there, and the user is told how. */
function* workSequenceChangeVars({ payload }: ReturnType<typeof sagaSequenceChangeVars>): Generator<unknown, void> {
  const { sequenceName, pattern, sequenceResult, date, onlyForward, write } = payload;
  if (!sequenceResult) return;
  const key = buildRefKey('sequenceChangeVars', yield* select(selCurrentPatientId), yield* select(selCurrentPatientSessionId));
  const answer = yield* call(mdPatchSequenceChangeVars, sequenceName, pattern, sequenceResult, { date, onlyForward });
  if ('err' in answer) {
    const message = `Nepodarilo zmeniť ćiselný rad pre "${sequenceName}".`;
    yield* handleErrorFromSaga(key, yield* call(extendError, answer.err, { details: { message, severity: 5, autoremove: 8000 } }));
    return;
  }
  const text = `ďalšie číslo z číselného radu "${escapeHtml(sequenceName)}" bude "${escapeHtml(answer.next)}"`;
  yield* put(redAddUiMessage({ id: key, text, severity: 1, autoremove: 15_000 }));
  write(answer.result);
}

export default function* monthSagas(): Generator<unknown, void> {
  yield* takeEach(sagaSequenceChangeVars, workSequenceChangeVars);
}
