import { call, select } from 'typed-redux-saga';
import { buildRefKey } from '#libs/ref-helpers';
import { ticketLog } from '#libs/ticket-log';
import { analyzeVeskIssues, sagaShowStoreStateInfo, sendLogForTicket } from '#reducers/app';
import { mdAnalyzeVeskIssues } from '#sagas/apis/md-admin';
import { handleErrorFromSaga, takeEach } from '#sagas/saga-helpers';

/** What the support needs to find a fault. */
export default function* watchSupport(): Generator<unknown, void> {
  yield* takeEach(sendLogForTicket, function* () {
    globalThis.host?.send('ui-log-for-ticket', yield* select(ticketLog));
  });
  yield* takeEach(analyzeVeskIssues, function* ({ payload }) {
    try {
      yield* call(mdAnalyzeVeskIssues, payload);
    } catch (error) {
      yield* handleErrorFromSaga(buildRefKey('workAnalyzeVeskIssues'), error);
    }
  });
  yield* takeEach(sagaShowStoreStateInfo, function* () {
    const { showStoreState } = yield* call(() => import('#resources/navigation/store-state.tsx'));
    yield* call(showStoreState);
  });
}
