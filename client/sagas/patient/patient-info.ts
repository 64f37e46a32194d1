import { isTempPatientId } from 'shared/cleverData';
import { call, put, select } from 'typed-redux-saga';
import { buildRefKey } from '#libs/ref-helpers';
import { selCurrentUser, selResolveIdentityCodeToParent } from '#reducers/current-user';
import {
  redSetPatientInfo,
  redUpdateCurrentPatientInfo,
  type sagaPatientInfoRefresh,
  type sagaPatientInfoUpdate,
  selCurrentPatient,
} from '#reducers/patient';
import { mdCreatePatientInfo, mdFetchPatientInfo, mdUpdatePatientInfo } from '#sagas/apis/md-patient';
import { handleErrorFromSaga } from '#sagas/saga-helpers';

const REF_KEY = buildRefKey('patient');

/** Asks what the server knows about the open patient beside his record. What it gathers anew arrives as a message to everybody. */
export function* workSagaPatientInfoRefresh({ payload }: ReturnType<typeof sagaPatientInfoRefresh>): Generator<unknown, void> {
  const { id, code: patientCode } = (yield* select(selCurrentPatient)) ?? {};
  if (!patientCode || isTempPatientId(id)) return;
  if (payload?.force) {
    const outcome = yield* call(mdCreatePatientInfo, patientCode);
    yield* handleErrorFromSaga(REF_KEY, outcome?.err);
    return;
  }
  const { ci } = yield* select(selCurrentUser);
  const known = yield* call(mdFetchPatientInfo, patientCode);
  if ((yield* select(selCurrentUser)).ci !== ci) return; // each identity has its own, and the new one has asked itself
  if ('err' in known) yield* handleErrorFromSaga(REF_KEY, known.err);
  else yield* put(redSetPatientInfo({ patientCode, data: known }));
}

/** Keeps something about a patient for all who work for the same doctor as the user. The patient need not be open any more. */
export function* workSagaPatientInfoUpdate({
  payload: { patientCode, data },
}: ReturnType<typeof sagaPatientInfoUpdate>): Generator<unknown, void> {
  yield* put(redUpdateCurrentPatientInfo({ patientCode, data }));
  const { ci = '', identities = {} } = yield* select(selCurrentUser);
  const doctors = yield* select(
    (state) => new Map(Object.keys(identities).map((code) => [code, selResolveIdentityCodeToParent(state, code)])),
  );
  const colleagues = [...doctors.keys()].filter((code) => doctors.get(code) === doctors.get(ci));
  const outcome = yield* call(mdUpdatePatientInfo, patientCode, colleagues, data);
  yield* handleErrorFromSaga(REF_KEY, outcome?.err);
}
