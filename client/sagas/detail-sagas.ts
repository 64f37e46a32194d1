import { call, put } from 'typed-redux-saga';
import { buildRefKey } from '#libs/ref-helpers';
import { redDetailGetEmit, redDetailGetResponse, sagaDetailGetEmit } from '#reducers/detail';
import { mdFetchCodeSystemDetail } from '#sagas/apis/md-codesystem';
import { debounceWorkerLeading, handleErrorFromSaga } from '#sagas/saga-helpers';

/** Loads all that the server knows of an item of a code list. A failure is shown, and leaves nothing to show else. */
export function* workSagaDetailGetEmit({ payload }: ReturnType<typeof sagaDetailGetEmit>): Generator<unknown, void> {
  const { sourceId = '', itemId = '' } = payload;
  yield* put(redDetailGetEmit({ sourceId, itemId }));
  const answer = yield* call(mdFetchCodeSystemDetail, sourceId, itemId);
  const isFailed = yield* handleErrorFromSaga(buildRefKey('detail'), 'err' in answer ? answer.err : undefined);
  yield* put(redDetailGetResponse(isFailed ? { error: true } : (answer as Readonly<Record<string, unknown>>)));
}

/** Only the latest request counts. */
export default function* detailSagas(): Generator<unknown, void> {
  yield* call(() => debounceWorkerLeading(sagaDetailGetEmit, workSagaDetailGetEmit, undefined, 0));
}
