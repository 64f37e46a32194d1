import { delay } from 'typed-redux-saga';
import type { serAutoSwitchHrs } from '#reducers/patient';
import { sessionDataModel } from '#resources/models/live';

/** Who changes his identity before he writes, writes under the new one. What is written already keeps its owner. */
export function* workSagaHrAutoSwitch({ payload }: ReturnType<typeof serAutoSwitchHrs>): Generator<unknown, void> {
  if (sessionDataModel.isFrozen() || !sessionDataModel.refKey) return;
  yield* delay(0); // what the change has queued comes first
  if (sessionDataModel.isEmpty()) sessionDataModel.assign({ ownerId: payload.to });
}
