import { beforeEach, expect, test, vi } from 'vitest';
import { newFolder, startServer } from '../../../server/test/server-process.ts';

// Every test has a page of its own, with a new store and new models.
beforeEach(() => {
  vi.resetModules();
  for (const channel of ['error', 'log', 'warn'] as const) vi.spyOn(console, channel).mockReturnValue();
});

async function practice() {
  const data = newFolder();
  const server = await startServer(data);
  const { openPage, openWorkstation } = await import('./page.ts');
  const { textOf } = await import('../saving/page.ts');
  const page = await openPage(server);
  const other = await openWorkstation(server, 'sestra');
  const texts = async (patientId: string) => (await other.entries(patientId)).map(textOf);
  return { data, server, page, other, texts, textOf };
}

test('what is typed stays with its patient when the doctor opens another one and comes back', async () => {
  const { page, texts, textOf } = await practice();
  const [first, second] = [await page.newPatient('1'), await page.newPatient('2')];
  expect(await page.open(first.id, { changeMode: 'session' })).toBe(null);
  expect([page.at(), page.entry()?.patientId]).toEqual(['patient/session', first.id]);
  page.type('bolesti hlavy');
  expect(await page.open(second.id, { changeMode: 'split' })).toBe(null);
  expect([page.at(), page.patientId(), page.entry()?.patientId]).toEqual(['patient/split', second.id, second.id]);
  expect([await texts(first.id), await texts(second.id)]).toEqual([['bolesti hlavy'], []]);
  page.type('kašeľ');
  await page.open(first.id, { changeMode: 'session' });
  expect([textOf(page.entry()), await texts(second.id)]).toEqual(['bolesti hlavy', ['kašeľ']]);
  expect(page.state().app.busy.active).toBe(0);
});
