import 'zavuvavez/markup-worker';
import { getTempPatientId } from 'shared/cleverData';
import type { LoginAnswer } from 'shared/md';
import type { HrDocument, PatientRecord } from 'shared/records';
import { call, put, select, spawn } from 'typed-redux-saga';
import { vi } from 'vitest';
import { JSONToDekurz } from 'zavuvavez/data';
import { getVeskSectionsForHrType } from 'zavuvavez/vesk-setup';
import { serverInfo } from '../../configs/serverInfo.ts';
import { createPageStore } from '../../libs/page-store.ts';
import { redCuUpdate } from '../../reducers/current-user.ts';
import {
  redPrepareNewHr,
  redSwitchCurrentPatient,
  redSwitchCurrentSession,
  redUpsertPatient,
  resolveTempId,
  type SessionRecord,
  selCurrentPatientId,
  selCurrentPatientSession,
  selCurrentPatientSessionId,
  selCurrentPatientSessionsCollection,
  selPatient,
  serCreatePatient,
  serSwitchCurrentPatient,
  serSwitchCurrentSession,
} from '../../reducers/patient.ts';
import { destroyModel, patientDataModel, sessionDataModel, sessionReportingDataModel } from '../../resources/models/live.ts';
import { fetchUserData } from '../../sagas/current-user-sagas.ts';
import { workPushModelsToMd, workPushModelsToStore, workPushPatientModelToMd } from '../../sagas/patient/push-models.ts';
import patientSagas, { serialMap as patientSerialMap } from '../../sagas/patient-sagas.ts';
import { composeSerial } from '../../sagas/saga-helpers.ts';
import watchStoreChanges, { serialMap as storeSerialMap, workSerStoreProcessChanges } from '../../sagas/store-changes-saga.ts';
import { apiS, path } from '../../services/endpoints.ts';
import { storeLogin } from '../../services/stored-login.ts';

/** A free text as an entry holds it. */
export const sections = (text: string): HrDocument['data'] => ({
  t: [{ id: 1, order: 0, props: { type: 't' }, value: { t: { value: text, props: {} } } }],
});

/** The free text of a stored entry. */
export const textOf = (entry: Partial<HrDocument> | undefined): string => entry?.data?.t?.[0]?.value.t?.value.replace(/<br>$/, '') ?? '';

const storage = () => {
  const items = new Map<string, string>();
  return {
    getItem: (key: string) => items.get(key) ?? null,
    setItem: (key: string, value: string) => void items.set(key, value),
    removeItem: (key: string) => void items.delete(key),
  };
};

/** Stands in for the patient workflow: saves what is open, as often as it takes leaves it all the same, and opens the next. */
function* switchPatient({ payload }: ReturnType<typeof serSwitchCurrentPatient>): Generator<unknown, void> {
  const { patientId = null, sessionId, ignoreError, cbDone } = payload;
  const saved = yield* workPushModelsToMd(true, { patient: true });
  yield* workPushModelsToStore();
  yield* workSerStoreProcessChanges();
  if (saved !== true && !ignoreError) return cbDone?.('not saved');
  for (const model of [patientDataModel, sessionDataModel, sessionReportingDataModel]) destroyModel(model);
  yield* put(redSwitchCurrentPatient({ patientId }));
  if (patientId) {
    try {
      const data = yield* call(() => apiS.find<PatientRecord>(path`patients/${patientId}`));
      const entries = yield* call(() => apiS.find<SessionRecord[]>(path`patients/${patientId}/hrs`));
      yield* put(redUpsertPatient({ id: patientId, data, sessions: entries }));
    } catch (error) {
      if (!(yield* select(selPatient, patientId))) return cbDone?.(error);
    }
    yield* put(redSwitchCurrentSession({ sessionId: sessionId ?? null }));
  }
  cbDone?.(null);
}

/** The same for another entry of the open patient: it is opened whatever became of the save. */
function* switchEntry({ payload }: ReturnType<typeof serSwitchCurrentSession>): Generator<unknown, void> {
  yield* workPushModelsToMd(true);
  yield* workPushModelsToStore();
  // By now another patient may be open, or the entry have got its own id.
  const { items } = yield* select(selCurrentPatientSessionsCollection);
  const sessionId = yield* select(resolveTempId, String(payload.sessionId));
  const key = items[sessionId] ? sessionId : payload.sessionId;
  if (key && items[key]) yield* put(redSwitchCurrentSession({ sessionId: key }));
}

/** The same for a new patient, who is opened under a temporary id until the server has him. */
function* createPatient({ payload: { query = '' } }: ReturnType<typeof serCreatePatient>): Generator<unknown, void> {
  const id = getTempPatientId();
  yield* switchPatient(serSwitchCurrentPatient({ patientId: null, ignoreError: true }));
  yield* put(redUpsertPatient({ id, data: { code: query, lastName: `Pacient ${query}` } }));
  yield* put(redSwitchCurrentPatient({ patientId: id }));
  patientDataModel.signalPushModelToMD();
  yield* workPushPatientModelToMd();
  yield* workPushModelsToStore();
}

/** The UI page of a doctor, with everything but its views. */
export async function openPage(url: string) {
  vi.stubGlobal('localStorage', storage());
  vi.stubGlobal('document', { activeElement: null });
  serverInfo.endpointUrl = url;
  const login = await fetch(`${url}api/accounts/login`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ username: 'doktor', password: 'demo' }),
  });
  storeLogin((await login.json()) as LoginAnswer);
  const { store, run } = createPageStore();
  store.dispatch(redCuUpdate({ currentUser: await fetchUserData() }));

  // What the patient card does with every change of the store.
  store.subscribe(() => {
    const state = store.getState();
    const patientId = selCurrentPatientId(state) ?? undefined;
    if (!patientDataModel.isFrozen()) patientDataModel.pullFromStore(selPatient(state, patientId), patientId);
    const key = selCurrentPatientSessionId(state) ?? undefined;
    if (!sessionDataModel.isFrozen()) sessionDataModel.pullFromStore(selCurrentPatientSession(state), patientId, key);
  });
  run(function* root() {
    const own = {
      [serSwitchCurrentPatient.type]: switchPatient,
      [serSwitchCurrentSession.type]: switchEntry,
      [serCreatePatient.type]: createPatient,
    };
    yield* spawn(composeSerial([patientSerialMap, storeSerialMap, own]));
    yield* spawn(patientSagas);
    yield* spawn(watchStoreChanges);
  });

  const page = {
    store,
    run,
    state: store.getState,
    pending: () => Object.keys(store.getState().reduxStoreChanges),
    messages: () => Object.values(store.getState().messages.items),
    /** Makes a patient on the server. */
    newPatient: (code: string) => apiS.post<PatientRecord & { id: string }>(path`patients`, { code, lastName: `Pacient ${code}` }),
    /** Opens a patient, or closes the open one; answers what stands against it. */
    open: (patientId: string | null, sessionId: string | false = false, ignoreError = false) =>
      new Promise<unknown>((done) => store.dispatch(serSwitchCurrentPatient({ patientId, sessionId, ignoreError, cbDone: done }))),
    openEntry: (sessionId: string) => void store.dispatch(serSwitchCurrentSession({ sessionId })),
    createPatient: (code: string) => void store.dispatch(serCreatePatient({ query: code })),
    newEntry: () => void store.dispatch(redPrepareNewHr({ switch: true })),
    write: (text: string) => sessionDataModel.edit('content', JSONToDekurz(sections(text), getVeskSectionsForHrType())),
    written: () => textOf({ data: sessionDataModel.dataToState().data } as Partial<HrDocument>),
    patient: patientDataModel,
    entry: sessionDataModel,
  };
  return page;
}
export type Page = Awaited<ReturnType<typeof openPage>>;
