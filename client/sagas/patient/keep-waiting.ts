import { buildPersonFromStore } from 'shared/cleverData';
import { call, select } from 'typed-redux-saga';
import type { serMergePatient } from '#reducers/patient';
import { selStackPatientsMap } from '#reducers/stack';
import { mdFetchDoc } from '#sagas/apis/md-patient';
import { stackRepo } from '#sagas/apis/stack';

/**
 * Who waits under a record that is gone goes on waiting, once, under the one that has everything. One of them may be done, since an
 * earlier visit or by mistake: the row that still waits counts.
 */
export function* keepWaiting({ targetId, sourceIds }: ReturnType<typeof serMergePatient>['payload']): Generator<unknown, void> {
  const rows = yield* select(selStackPatientsMap);
  const gone = sourceIds.filter((id) => Object.hasOwn(rows, id));
  const listed = Object.hasOwn(rows, targetId) ? [targetId, ...gone] : gone;
  const target = listed.length > 0 ? yield* call(mdFetchDoc, targetId) : undefined;
  if (!target || 'err' in target) return;
  const kept = listed.find((id) => !rows[id]?.past) ?? listed[0];
  for (const patientId of listed) if (patientId !== kept) yield* call(stackRepo.removeByPatientId, { patientId });
  const person = buildPersonFromStore(target) as Parameters<typeof stackRepo.add>[0];
  if (!kept || (kept === targetId && rows[kept]?.code === person.code)) return;
  yield* call(stackRepo.updateByPatientId, { patientId: kept }, person);
}
