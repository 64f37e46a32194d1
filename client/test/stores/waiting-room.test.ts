import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { newFolder, startServer } from '../../../server/test/server-process.ts';
import { startBrowser, type Window } from './workstation.ts';

let browser: Awaited<ReturnType<typeof startBrowser>>;
beforeAll(async () => {
  browser = await startBrowser();
}, 60_000);
afterAll(() => browser.close());

const soon = <T>(check: () => Promise<T>) => vi.waitFor(check, { timeout: 20_000, interval: 100 });
const open = async (window: Window) => {
  await window.run((stores) => stores.initStack());
  await soon(async () => expect(await window.run((stores) => stores.isStackSynced())).toBe(true));
};
const add = (window: Window, lastName: string) =>
  window.run((stores, name) => stores.stackRepo.add({ patientId: `id-${name}`, lastName: name }), lastName);
const list = (window: Window) => window.run((stores) => stores.waitingRoom());
const names = async (window: Window) => (await list(window)).map(({ lastName }) => lastName).sort();

test('two computers share a waiting room: numbers, notes and removals', async () => {
  const server = await startServer(newFolder());
  const reception = await browser.addWorkstation();
  const one = await reception.openWindow(server);
  const beside = await reception.openWindow(server);
  const other = await (await browser.addWorkstation()).openWindow(server);
  const all = [one, beside, other];
  for (const window of all) await open(window);

  expect(await Promise.all([add(one, 'Malá'), add(other, 'Novák')])).toEqual([true, true]);
  for (const window of all) {
    await soon(async () => expect((await list(window)).map(({ number }) => number).sort()).toEqual([1, 2]));
  }
  // At the same moment one writes a note and the other is done with the patient.
  await Promise.all([
    one.run((stores) => stores.stackRepo.update('id-Malá', { reason: 'kontrola tlaku' })),
    other.run((stores) => stores.stackRepo.move('id-Malá', 'past')),
  ]);
  for (const window of all) {
    await soon(async () => expect(await list(window)).toContainEqual(expect.objectContaining({ past: true, reason: 'kontrola tlaku' })));
  }
  await beside.run((stores) => stores.stackRepo.remove('id-Malá'));
  for (const window of all) await soon(async () => expect(await names(window)).toEqual(['Novák']));

  // Those who still wait are numbered from 1, and the next one comes after them.
  await other.run((stores) => stores.stackRepo.clear({ past: true }));
  await add(other, 'Kováč');
  for (const window of all) {
    await soon(async () =>
      expect((await list(window)).map(({ lastName, number }) => [number, lastName]).sort()).toEqual([
        [1, 'Novák'],
        [2, 'Kováč'],
      ]),
    );
  }
});

test('without the server the waiting room goes on, and nothing of it is lost', async () => {
  const data = newFolder();
  const server = await startServer(data);
  const reception = await browser.addWorkstation();
  const one = await reception.openWindow(server);
  const other = await (await browser.addWorkstation()).openWindow(server);
  for (const window of [one, other]) await open(window);
  await add(one, 'Malá');
  await soon(async () => expect(await names(other)).toEqual(['Malá']));

  await server.kill();
  expect(await add(one, 'Novák')).toBe(true);
  await soon(async () => expect(await names(one)).toEqual(['Malá', 'Novák']));
  await one.run((stores) => stores.stackRepo.remove('id-Malá'));
  await soon(async () => expect(await names(one)).toEqual(['Novák']));
  // Fetching it anew would lose what the server doesn't have.
  await one.run((stores) => stores.reInitStack());
  expect(await one.run((stores) => stores.messages())).toContainEqual(expect.stringContaining('Zoznam ostáva'));
  expect(await names(one)).toEqual(['Novák']);

  const again = await startServer(data, server.port);
  await soon(async () => expect(await names(other)).toEqual(['Novák']));
  await one.run((stores) => stores.reInitStack());
  await soon(async () => expect(await names(one)).toEqual(['Novák']));
  const later = await reception.openWindow(again);
  await open(later);
  await soon(async () => expect(await names(later)).toEqual(['Novák']));
});
