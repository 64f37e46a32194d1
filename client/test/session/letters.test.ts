import { expect, test, vi } from 'vitest';
import { newFolder, startServer } from '../../../server/test/server-process.ts';
import { sagaRealtimeMessageSend } from '../../reducers/app.ts';
import { sagaPatientSendMessage } from '../../reducers/patient.ts';
import { templatesRepo } from '../../sagas/apis/templates.ts';
import { openDialogs } from '../../services/dialogs.ts';
import { apiS } from '../../services/endpoints.ts';
import { openPage } from './page.ts';

test('what a broken line has swallowed is told, and a letter to a patient is still there to be sent', async () => {
  vi.spyOn(templatesRepo, 'findAll').mockResolvedValue([]);
  const server = await startServer(newFolder());
  const { store, state } = await openPage(server);
  const { id: patientId } = await apiS.ask('POST patients', { code: '1', lastName: 'Malá' });
  const letter = { type: 'sms', to: '0905 111 222', body: 'Príďte', _qvAudit: { patientId } } as const;
  store.dispatch(sagaPatientSendMessage(letter));
  type Open = { readonly model: { readonly message?: object }; readonly dialog: { ok(output?: object): void } };
  const open = () => openDialogs() as readonly unknown[] as readonly Open[];
  const written = () => open().map(({ model }) => model.message);
  await vi.waitFor(() => expect(written()).toMatchObject([letter]));
  server.freeze();
  for (const { model, dialog } of open()) dialog.ok(model.message);
  expect(written()).toEqual([]);
  store.dispatch(sagaRealtimeMessageSend({ msg: 'UI_PATIENT_DPN_STORNO' }));
  await server.kill();
  await vi.waitFor(() => expect(written()).toMatchObject([letter]));
  const texts = Object.values(state().messages.items).map(({ text }) => text);
  expect(texts.filter((text) => String(text).startsWith('Požiadavka neodišla'))).toHaveLength(2);
});
