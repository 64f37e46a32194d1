import { beforeEach, expect, test, vi } from 'vitest';
import { newFolder, startServer } from '../../../server/test/server-process.ts';
import { serQuit } from '../../reducers/current-user.ts';
import { openPage, openWorkstation } from '../patients/page.ts';
import { textOf } from '../saving/page.ts';

beforeEach(() => void vi.spyOn(console, 'log').mockReturnValue());

test('a sentence typed just before the window closes is in the record; an empty entry asks nothing', async () => {
  const server = await startServer(newFolder());
  const page = await openPage(server);
  const other = await openWorkstation(server, 'sestra');
  const quit = async () => {
    const before = page.told('ui-quit').length;
    page.store.dispatch(serQuit());
    await vi.waitFor(() => expect(page.told('ui-quit')).toHaveLength(before + 1), 20_000);
    return page.told('ui-quit').at(-1);
  };
  const { id } = await page.newPatient('1');
  await page.open(id, { changeMode: 'session', forcePrepareNewSession: true });
  localStorage.setItem('keep_login', 'true');
  page.type('');
  expect([await quit(), await other.entries(id)]).toEqual([{ allGood: true }, []]);

  localStorage.setItem('keep_login', 'false');
  page.type('bolesti hlavy');
  expect(await quit()).toEqual({ allGood: true });
  expect((await other.entries(id)).map(textOf)).toEqual(['bolesti hlavy']);
  expect(page.patientId()).toBeNull();
  expect(location.assign).toHaveBeenCalled();
});
