import { beforeEach, expect, test, vi } from 'vitest';
import { newFolder } from '../../../server/test/server-process.ts';
import { textOf } from './page.ts';
import { startUnreliable } from './unreliable.ts';

vi.mock('zavuvavez/vesk-setup', async () => {
  const { makeSections } = await import('../../../zavuvavez/test/thin-catalogue.ts');
  return { getVeskSectionsForHrType: makeSections };
}); // TEMP

vi.mock('../../configs/saga.ts', async (original) => {
  const { default: config } = await original<typeof import('../../configs/saga.ts')>();
  return { default: { ...config, debounce: { ...config.debounce, watchForChangesToSaveToMd: { signal: 50, timeout: 200 } } } };
});

beforeEach(() => void vi.resetModules());

/** A new practice with one page open. */
async function practice() {
  const line = await startUnreliable(newFolder());
  const { openPage } = await import('./page.ts');
  const page = await openPage(line.url);
  const { id: token } = await line.server.login();
  const stored = async (path: string) => (await line.server.call('GET', `/api/${path}`, { token })).body;
  return { line, page, stored };
}

test('what the doctor writes is on the server, and again after a restart', async () => {
  const { line, page, stored } = await practice();
  const { id } = await page.newPatient('1');
  await page.open(id);
  page.newEntry();
  page.write('bolesti hlavy');
  page.patient.edit('telephone', '+421905111222');
  await vi.waitFor(() => expect(page.pending()).toEqual([]));
  await line.restart();
  const [entry, ...others] = await stored(`patients/${id}/hrs`);
  expect([textOf(entry), others, (await stored(`patients/${id}`)).telephone]).toEqual(['bolesti hlavy', [], '+421905111222']);
});
