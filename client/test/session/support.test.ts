import { appendFileSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { servePractice } from '../../../server/test/served-practice.ts';
import { newFolder } from '../../../server/test/server-process.ts';
import { handleE2Ui } from '../../libs/host-messages.ts';
import { redCuUpdate } from '../../reducers/current-user.ts';
import { redSwitchCurrentPatient, redSwitchCurrentSession, redUpsertPatient } from '../../reducers/patient.ts';
import { entry } from '../store.ts';
import { openPage } from './page.ts';

test('what the support gets says what is open and how the server is, and nothing of the patient and of passwords', async () => {
  const data = newFolder();
  const page = await openPage(await servePractice(data));
  const { store } = page;
  const prefs = { patientMode: 'split', mail: { attachmentPassword: 'Heslo' } };
  store.dispatch(redCuUpdate({ currentUser: { ...page.state().currentUser, prefs } as never }));
  const patient = { id: 'a', code: '7501011111', rc: '750101/1111', lastName: 'Malá', telephone: '+421905111222' };
  const session = entry('b', { '@tempId': 'hr-1', code: '7501011111', summary: 'Malá: bolesti hlavy' });
  store.dispatch(redUpsertPatient({ id: 'a', data: patient, sessions: [session] }));
  store.dispatch(redSwitchCurrentPatient({ patientId: 'a' }));
  store.dispatch(redSwitchCurrentSession({ sessionId: 'b' }));

  handleE2Ui({ type: 'give-log-for-ticket' });
  const [log] = page.told('ui-log-for-ticket') as [Record<string, object>];
  expect(log).toMatchObject({
    currentUserName: 'doktor',
    currentPatient: { id: 'a', lastName: 'string' },
    currentSessionId: 'b',
    storeHr: { id: 'b', type: 'examination', data: { t: [{ props: { type: 't' }, value: { text: { value: 'string' } } }] } },
    modelHr: { id: 'b', summary: 'string' },
    userPrefs: { patientMode: 'split' },
  });
  expect(JSON.stringify(log)).not.toMatch(/Mal|7501|905111222|hlavy|Heslo/);

  const failure = '2026-03-05T08:00:00.000Z error GET /patients?query=Mal%C3%A1 failed for 750101/1111\n  at find';
  appendFileSync(join(data, 'logs', 'server.log'), `${failure}\n2026-03-05T08:00:01.000Z info 7501011111\n`);
  handleE2Ui({ type: 'analyze-vesk-issues', payload: { ticketId: '417' } });
  const sent = () => readdirSync(join(data, 'outbox')).map((file) => JSON.parse(readFileSync(join(data, 'outbox', file), 'utf8')));
  await vi.waitFor(() => expect(sent()).toHaveLength(1));
  expect(sent()[0]).toMatchObject({
    kind: 'SUPPORT_ANALYSIS',
    content: {
      ticketId: '417',
      versions: { server: expect.any(String) },
      freeSpace: expect.any(Number),
      database: ['ok'],
      errors: ['2026-03-05T08:00:00.000Z error GET /patients?… failed for …\n  at find'],
    },
  });
});
