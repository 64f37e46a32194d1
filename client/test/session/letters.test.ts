import { expect, test, vi } from 'vitest';
import { newFolder, startServer } from '../../../server/test/server-process.ts';
import { sagaPatientSendMessage } from '../../reducers/patient.ts';
import { templatesRepo } from '../../sagas/apis/templates.ts';
import { openDialogs } from '../../services/dialogs.ts';
import { apiS } from '../../services/endpoints.ts';
import { openPage } from './page.ts';

test('a letter to a patient that a broken line has swallowed is still there to be sent', async () => {
  vi.spyOn(templatesRepo, 'findAll').mockResolvedValue([]);
  const server = await startServer(newFolder());
  const { store } = await openPage(server);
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
  await server.kill();
  await vi.waitFor(() => expect(written()).toMatchObject([letter]));
});
