import { newestFirst } from 'shared/patient-context';
import { call, select } from 'typed-redux-saga';
import type { LabTransform } from 'zavuvavez/dekurz-to-text';
import { createCbNavigateToSectionInHistory, createCbOpenPatientAndNavigateToSectionInHistory } from '#libs/callback-repo';
import { buildRefKey } from '#libs/ref-helpers';
import { pushEditorsToModel } from '#libs/view-models';
import { selConfigLabDef } from '#reducers/current-user';
import {
  type sagaOpenPatientOverview,
  type sagaShowPatientInfo,
  selCurrentPatient,
  selCurrentPatientSessionsItemsNotDeleted,
} from '#reducers/patient';
import type { OverviewModel } from '#resources/patient/overview/patient-overview.tsx';
import { mdFetchDoc, mdFetchPatientByCode, mdFetchPatientSession } from '#sagas/apis/md-patient';
import { openPrintWindow } from '#sagas/apis/prints/execute';
import { handleErrorFromSaga } from '#sagas/saga-helpers';
import { dialogActive, openDialog } from '#services/dialogs';

/** How the user wants it when his first patient opens: 1 is the dialog. */
const IN_WINDOW = 2;

const loadDialog = () => import('#resources/patient/overview/patient-overview.tsx');

function* show(model: Omit<OverviewModel, 'labTransform'>): Generator<unknown, void> {
  const labTransform = (yield* select(selConfigLabDef)) as LabTransform | false;
  const { PatientOverviewDialog } = yield* call(loadDialog);
  yield* call(() => openDialog(PatientOverviewDialog, { ...model, labTransform }));
}

/** Shows the open patient's history by what was measured, given and prescribed, with what is being written. */
export function* workSagaOpenPatientOverview({ payload }: ReturnType<typeof sagaOpenPatientOverview>): Generator<unknown, void> {
  yield* call(loadDialog); // the first time takes a while: it is about who is open by then
  if (dialogActive()) return;
  yield* call(pushEditorsToModel);
  const patient = yield* select(selCurrentPatient);
  if (!patient) return;
  const entries = [...(yield* select(selCurrentPatientSessionsItemsNotDeleted)).values()];
  if (payload?.open === IN_WINDOW) {
    const data = { p: patient, sessions: newestFirst(entries) };
    yield* call(openPrintWindow, { src: 'patient-overview', printWindowName: 'patient-overview', printTitle: 'Prehľad pacienta', data });
    return;
  }
  const open = (hrId: string, sectionId: string | number) => createCbNavigateToSectionInHistory(hrId, sectionId)();
  const { heading, pin = heading, mode = pin && 'overview' } = payload ?? {}; // who asks for a list doesn't want his usual view
  yield* show({ patient, entries, mode, pin, open });
}

async function load(named: ReturnType<typeof sagaShowPatientInfo>['payload']) {
  const found = 'patientCode' in named ? await mdFetchPatientByCode(named.patientCode) : await mdFetchDoc(named.patientId);
  if (!found || 'err' in found) return found;
  const entries = await mdFetchPatientSession(String(found.id));
  return 'err' in entries ? entries : { patient: found, entries };
}

/** Shows the overview of somebody who isn't open, such as who waits. */
export function* workSagaShowPatientInfo({ payload }: ReturnType<typeof sagaShowPatientInfo>): Generator<unknown, void> {
  if (dialogActive()) return;
  const loaded = yield* call(load, payload);
  if (loaded && 'err' in loaded) yield* handleErrorFromSaga(buildRefKey('patient'), loaded.err);
  if (!loaded || 'err' in loaded || dialogActive()) return;
  const { id } = loaded.patient;
  const open = (hrId: string) => createCbOpenPatientAndNavigateToSectionInHistory(String(id), undefined, hrId)();
  yield* show({ ...loaded, open });
}
