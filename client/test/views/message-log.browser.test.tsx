import { afterEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { redSwitchCurrentPatient, redUpsertPatient, sagaLoadPatientLog } from '../../reducers/patient.ts';
import { MessageLog } from '../../resources/patient/message-log.tsx';
import { serialMap } from '../../sagas/patient-sagas.ts';
import { composeSerial } from '../../sagas/saga-helpers.ts';
import { show } from './page.tsx';

afterEach(() => vi.restoreAllMocks());

test('the log holds what was written to the patient, newest first, and shows it as text', async () => {
  const written = (id: string, type: string, data: object) => ({ id, type, time: `2026-03-0${id}T08:00:00.000Z`, data });
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (url) =>
    Response.json(
      String(url).includes('patientId=a')
        ? [
            written('1', 'email', { subject: 'Nález', text: 'Dobrý deň,\n<img src=x>', to: 'a@posta.example', status: -1 }),
            written('2', 'sms', { text: 'Príďte zajtra', to: '0905', status: 1 }),
          ]
        : [],
    ),
  );
  const { store, run } = await show(<MessageLog />);
  run(composeSerial([serialMap]));
  for (const id of ['a', 'b']) store.dispatch(redUpsertPatient({ id, data: { id, code: id } }));
  store.dispatch(redSwitchCurrentPatient({ patientId: 'a' }));
  store.dispatch(sagaLoadPatientLog({ patientId: 'a', type: 'sms,email' }));
  const rows = () => [...document.querySelectorAll('.message-log summary')].map((row) => row.querySelector('.subject')?.textContent);
  await expect.poll(rows).toEqual(['Príďte zajtra', 'Nález']);
  await expect.element(page.getByTitle('Neodoslané')).toBeVisible();
  await userEvent.keyboard('{ArrowDown}{Enter}');
  await expect.element(page.getByText('<img src=x>')).toBeVisible();
  store.dispatch(redSwitchCurrentPatient({ patientId: 'b' }));
  await expect.poll(rows).toEqual([]);
  const nothing = page.getByText('nebola napísaná žiadna správa');
  expect(nothing.elements()).toEqual([]); // nobody has asked yet
  store.dispatch(sagaLoadPatientLog({ patientId: 'b', type: 'sms,email' }));
  await expect.element(nothing).toBeVisible();
});
