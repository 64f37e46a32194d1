import { escapeHtml } from 'shared/escape-html';
import { call, put, race, select, take } from 'typed-redux-saga';
import { extendError } from '#libs/errors';
import { buildRefKey } from '#libs/ref-helpers';
import { primusOpen } from '#reducers/app';
import { redAddUiMessage } from '#reducers/messages';
import { sagaSequenceChangeVars } from '#reducers/month';
import { selCurrentPatientId, selCurrentPatientSessionId } from '#reducers/patient';
import { mdPatchSequenceChangeVars } from '#sagas/apis/md-month';
import watchClosings from '#sagas/month/closing';
import watchInvoices from '#sagas/month/invoices';
import { handleErrorFromSaga, takeEach } from '#sagas/saga-helpers';

/** A number that was typed stands: its series goes on from there, and the user is told how. */
function* workSequenceChangeVars({ payload }: ReturnType<typeof sagaSequenceChangeVars>): Generator<unknown, void> {
  const { sequenceName, pattern, sequenceResult, date, onlyForward, element, write } = payload;
  if (!sequenceResult) return;
  const key = buildRefKey('sequenceChangeVars', yield* select(selCurrentPatientId), yield* select(selCurrentPatientSessionId));
  const answer = yield* call(mdPatchSequenceChangeVars, sequenceName, pattern, sequenceResult, { date, onlyForward });
  if ('err' in answer) {
    const message = `Nepodarilo zmeniť ćiselný rad pre "${sequenceName}".`;
    const error = yield* call(extendError, answer.err, { details: { message, severity: 5, autoremove: 8000 } });
    yield* handleErrorFromSaga(key, error);
    if (error?.details.statusCode) return;
    // The server hasn't heard of the number, and would give it again. Others may have taken further ones until it does.
    const isReplacement = (next: { readonly type: string }) => sagaSequenceChangeVars.match(next) && next.payload.element === element;
    const { isBack } = yield* race({ isBack: take(primusOpen), isReplaced: take(isReplacement) });
    if (isBack) yield* put(sagaSequenceChangeVars({ ...payload, onlyForward: true }));
    return;
  }
  const text = `ďalšie číslo z číselného radu "${escapeHtml(sequenceName)}" bude "${escapeHtml(answer.next)}"`;
  yield* put(redAddUiMessage({ id: key, text, severity: 1, autoremove: 15_000 }));
  write(answer.result);
}

export default function* monthSagas(): Generator<unknown, void> {
  yield* watchClosings();
  yield* watchInvoices();
  yield* takeEach(sagaSequenceChangeVars, workSequenceChangeVars);
}
