import type { HrDocument } from 'shared/records';
import { takeEvery } from 'typed-redux-saga';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { primusOpen, sagaRealtimeMessageSend } from '../../reducers/app.ts';
import {
  redSwitchCurrentPatient,
  redUpsertPatient,
  remotePatientHrAltered,
  sagaPatientCovidStorno,
  sagaPatientSetEzdravieHrs,
  sagaUpdateComms,
} from '../../reducers/patient.ts';
import { followStore } from '../../resources/models/follow-store.ts';
import { patientDataModel } from '../../resources/models/live.ts';
import watchPatientSagas from '../../sagas/patient-sagas.ts';
import { entry } from '../store.ts';
import { show } from '../views/page.tsx';

const patient = (id: string, more = {}) => ({
  id,
  data: { id, code: id, lastName: 'Malá', email: 'stary@example.sk', ...more },
  sessions: [],
});

async function open() {
  const { store, run } = await show(null);
  run(watchPatientSagas);
  const actions: { readonly type: string }[] = [];
  run(function* note() {
    yield* takeEvery('*', (action: (typeof actions)[number]) => void actions.push(action));
  });
  const stop = followStore();
  store.dispatch(primusOpen());
  store.dispatch(redUpsertPatient(patient('a')));
  store.dispatch(redUpsertPatient(patient('b')));
  store.dispatch(redSwitchCurrentPatient({ patientId: 'a' }));
  const sent = () => actions.flatMap((action) => (sagaRealtimeMessageSend.match(action) ? [action.payload] : []));
  const altered = () => actions.filter((action) => remotePatientHrAltered.match(action));
  return { store, sent, altered, stop };
}

test('contacts that a patient has sent are shown beside his old ones, as text, and are his only if he is still open', async () => {
  const { store, stop } = await open();
  const confirm = page.getByRole('button', { name: 'Potvrdiť' });
  store.dispatch(sagaUpdateComms({ comms: '<i>nova</i>@example.sk, 0905 111 222, mama Eva' }));
  await expect.element(page.getByText('<i>nova</i>@example.sk')).toBeVisible();
  await expect.element(page.getByText('nezadané')).toBeVisible();
  await userEvent.click(confirm);
  await vi.waitFor(() => expect(patientDataModel.values).toMatchObject({ email: '<i>nova</i>@example.sk', telephone: '0905 111 222' }));

  store.dispatch(sagaUpdateComms({ comms: 'ina@example.sk' }));
  await expect.element(confirm).toBeVisible();
  store.dispatch(redSwitchCurrentPatient({ patientId: 'b' }));
  await userEvent.click(confirm);
  expect(patientDataModel.values.email).toBe('stary@example.sk');
  stop();
});

test('examinations of other practices join the history once, cleaned; a cancelled test is that of who was open then', async () => {
  const { store, sent, altered, stop } = await open();
  const record = {
    mine: 'Nie',
    date: '2026-12-01T08:00:00Z',
    _lekarName: 'MUDr. X',
    _lekarCode: 'A1020',
    _detail: 'nález<img src=x onerror=alert(1)>',
  };
  const rows = [
    { ...record, IDZaznamuVysetrenia: '1', _popis: 'CT hlavy' },
    { ...record, IDZaznamuVysetrenia: '2', mine: 'Áno' },
    { ...record, IDZaznamuVysetrenia: '3', _popis: false },
  ];
  store.dispatch(redUpsertPatient({ ...patient('a'), sessions: [{ ...entry('known'), ezId: '4' } as never] }));
  store.dispatch(sagaPatientSetEzdravieHrs([...rows, { ...record, IDZaznamuVysetrenia: '4' }]));
  await vi.waitFor(() => expect(altered()).toHaveLength(1));
  const hrs = altered().flatMap(({ payload }) => [payload].flat().map(({ hr }) => hr as HrDocument & { readonly ezId?: string }));
  expect(hrs.map(({ ezId, owner }) => [ezId, owner])).toEqual(['1', '3'].map((id) => [id, 'MUDr. X (020)']));
  const text = JSON.stringify(hrs);
  const told = ['CT hlavy', '01.12.2026', 'príliš dlhá', 'nález', 'onerror'].map((each) => text.includes(each));
  expect(told).toEqual([true, true, true, true, false]);

  // The same for a patient who has just been registered here.
  const examined = [{ ...entry('one', { patientId: 'new' }), ezId: '1' } as never];
  store.dispatch(redUpsertPatient({ id: 'p-1', data: { id: 'new' }, sessions: examined }));
  store.dispatch(redSwitchCurrentPatient({ patientId: 'p-1' }));
  store.dispatch(sagaPatientSetEzdravieHrs(rows));
  await vi.waitFor(() => expect(altered()).toHaveLength(2));
  expect([altered()[1]?.payload].flat()).toMatchObject([{ hr: { ezId: '3' } }]);
  store.dispatch(redSwitchCurrentPatient({ patientId: 'a' }));

  store.dispatch(sagaPatientCovidStorno({ covidPass: '77' }));
  await userEvent.fill(page.getByLabelText('Dôvod'), 'omyl');
  store.dispatch(redSwitchCurrentPatient({ patientId: 'b' }));
  await userEvent.click(page.getByRole('button', { name: 'Potvrdiť' }));
  await vi.waitFor(() => expect(sent()).toHaveLength(1));
  expect(sent()).toMatchObject([
    { msg: 'UI_PATIENT_COVID_STORNO', data: { patient: { id: 'a' }, data: { covidPass: '77', reason: 'omyl' } } },
  ]);
  stop();
});
