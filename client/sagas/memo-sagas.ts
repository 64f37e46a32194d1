import { buildFullNameFromPatientDoc, buildPersonFromSearch } from 'shared/cleverData';
import type { HrDocument, PatientRecord } from 'shared/records';
import { call, select } from 'typed-redux-saga';
import { addResponseListener, dispatchTask } from '#libs/worker-helpers';
import { selCurrentIdentityCode } from '#reducers/current-user';
import { sagaMemoEdit, sagaMemoView } from '#reducers/memo';
import { selCurrentPatient } from '#reducers/patient';
import { openMessageDialog } from '#resources/navigation/components/message-dialog.tsx';
import { reported } from '#sagas/apis/api-helpers';
import { memoCreate, memoGet } from '#sagas/apis/md-patient';
import { takeEach } from '#sagas/saga-helpers';
import { Busy } from '#services/Busy';
import { dialogActive } from '#services/dialogs';

async function whileBusy<T>(work: () => Promise<T>): Promise<T> {
  Busy.on(false);
  try {
    return await work();
  } finally {
    Busy.off();
  }
}

/** Whose memo it is, is settled before anything is asked. */
function* workEdit({ payload = {} }: ReturnType<typeof sagaMemoEdit>): Generator<unknown, void> {
  const { searchItem, patientInfo } = payload;
  const patient = payload.patientId ? undefined : yield* select(selCurrentPatient);
  const patientId = payload.patientId ?? patient?.id;
  const identity = payload.identity ?? (yield* select(selCurrentIdentityCode));
  if (!patientId || !identity) return;
  const found = searchItem && buildPersonFromSearch(searchItem as unknown as Parameters<typeof buildPersonFromSearch>[0]);
  const person = (patientInfo ?? patient ?? found ?? {}) as PatientRecord;
  const memo = yield* call(() => whileBusy(() => reported('memoCreate', () => memoCreate({ identity, patientId }, {}))));
  if (!memo) return;
  const { editMemo } = yield* call(() => import('#resources/patient/memo.tsx'));
  yield* call(editMemo, { identity, patientId }, memo, buildFullNameFromPatientDoc(person));
}

/** The history hears the same worker: each knows its own answers. */
const render = ({ type, data }: Pick<HrDocument, 'type' | 'data'>): Promise<string> =>
  new Promise((done) => {
    const stop = addResponseListener('memo', ({ refId, res, error }) => {
      if (refId !== 'memo') return;
      stop();
      done(error ? 'Záznam sa nepodarilo zobraziť.' : String(res || ''));
    });
    dispatchTask('json2html', { refId: 'memo', type: type ?? 'memo', json: data ?? {} });
  });

function* workView({ payload = {} }: ReturnType<typeof sagaMemoView>): Generator<unknown, void> {
  const patientId = payload.patientId ?? (yield* select(selCurrentPatient))?.id;
  const identity = payload.identity ?? (yield* select(selCurrentIdentityCode));
  if (!patientId || !identity) return;
  const memo = yield* call(() => whileBusy(() => reported('memoGet', () => memoGet({ identity, patientId }))));
  if (memo === undefined || dialogActive()) return; // that it could not be read is told already
  const html = memo ? yield* call(render, memo) : 'Pacient zatiaľ nemá sumárny dekurz.';
  yield* call(openMessageDialog, { body: `<b>Memo</b><br><div class="dekurz rep preview">${html}</div>` });
}

export default function* watchMemoSagas(): Generator<unknown, void> {
  yield* takeEach(sagaMemoEdit, workEdit);
  yield* takeEach(sagaMemoView, workView);
}
