import { call, select } from 'typed-redux-saga';
import type { LabTransform } from 'zavuvavez/dekurz-to-text';
import { createCbNavigateToSectionInHistory } from '#libs/callback-repo';
import { pushEditorsToModel } from '#libs/view-models';
import { selConfigLabDef } from '#reducers/current-user';
import {
  type sagaOpenPatientOverview,
  selCurrentPatient,
  selCurrentPatientId,
  selCurrentPatientSessionsItemsNotDeleted,
} from '#reducers/patient';
import { dialogActive, openDialog } from '#services/dialogs';

/** Shows the open patient's history by what was measured, given and prescribed, with what is being written. */
export function* workSagaOpenPatientOverview({ payload }: ReturnType<typeof sagaOpenPatientOverview>): Generator<unknown, void> {
  if (dialogActive()) return;
  yield* call(pushEditorsToModel);
  const id = yield* select(selCurrentPatientId);
  const patient = yield* select(selCurrentPatient);
  if (!patient) return;
  const entries = [...(yield* select(selCurrentPatientSessionsItemsNotDeleted)).values()];
  const labTransform = (yield* select(selConfigLabDef)) as LabTransform | false;
  const { PatientOverviewDialog } = yield* call(() => import('#resources/patient/overview/patient-overview.tsx'));
  if ((yield* select(selCurrentPatientId)) !== id) return;
  const open = (hrId: string, sectionId: string | number) => createCbNavigateToSectionInHistory(hrId, sectionId)();
  const { mode, pin } = payload ?? {};
  yield* call(() => openDialog(PatientOverviewDialog, { patient, entries, labTransform, mode, pin, open }));
}
