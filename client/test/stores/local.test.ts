import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { servePractice } from '../../../server/test/served-practice.ts';
import { startBrowser } from './workstation.ts';

let browser: Awaited<ReturnType<typeof startBrowser>>;
beforeAll(async () => {
  browser = await startBrowser();
}, 180_000);
afterEach(() => browser.closeWorkstations());
afterAll(() => browser.close());

test('texts are offered in their field alone, and on every computer of the user', async () => {
  const server = await servePractice();
  const first = await browser.addWorkstation();
  const before = await first.openWindow(server);
  await before.run(async ({ initTextsRepo, textsRepo }) => {
    await initTextsRepo();
    await textsRepo.setItem({ section: 's', field: 's', query: '*', text: 'bez <b>ťažkostí</b>' });
    await textsRepo.setItem({ section: 'o', field: 's', query: '*', text: 'iné' });
  });
  await before.close();
  // They reach the server with the next start.
  await (await first.openWindow(server)).run(({ initTextsRepo }) => initTextsRepo());
  const other = await (await browser.addWorkstation()).openWindow(server);
  const found = await other.run(async ({ initTextsRepo, textsRepo }) => {
    await initTextsRepo();
    const [item] = await textsRepo.getItems('s', 's');
    const missing = await textsRepo.removeItem('none');
    if (item) await textsRepo.removeItem(item);
    return { text: item?.text, missing: missing ?? null, left: (await textsRepo.getItems('s', 's')).length };
  });
  expect(found).toEqual({ text: 'bez <b>ťažkostí</b>', missing: null, left: 0 });
});

test('masks are found by their present words', async () => {
  const server = await servePractice();
  const computer = await browser.addWorkstation();
  const other = await computer.openWindow(server);
  const window = await computer.openWindow(server);
  const found = await window.run(async ({ masksRepo }) => {
    const find = async (text: string) => (await masksRepo.search({ text })).items.map(({ displayName }) => displayName);
    const saved = await masksRepo.put({ title: 'Lieky a diagnózy', content: 'r,vd' });
    await masksRepo.put({ title: '', description: 'prázdna' });
    await masksRepo.put({ ...(await masksRepo.getById(saved?.id ?? '')), title: 'Výkony' });
    const steps = [await find('diagn'), await find('vykony'), (await find('')).length];
    await masksRepo.remove(saved?.id ?? '');
    return [...steps, await find('vykony'), (await masksRepo.findAll()).rows.length];
  });
  expect(found).toEqual([[], ['Výkony'], 2, [], 1]);
  expect(await other.run(async ({ masksRepo }) => (await masksRepo.search({ text: 'prazdna' })).items.length)).toBe(1);
});

test('templates: conditions, hints, duplicates and databases that nobody uses', async () => {
  const server = await servePractice();
  const window = await (await browser.addWorkstation()).openWindow(server, 'doktor', { customerInst: '12' });
  const result = await window.run(
    async ({ PouchDB, templatesRepo, dedupTemplates, fixTemplatesDb, openTemplates, findTitles, store, actions }) => {
      // One was last used long ago, one holds something that the server lacks, one belongs to another installation.
      const names = ['templates_12_old', 'templates_12_unsent', 'templates_123_old'];
      for (const name of names) {
        const db = new PouchDB(name);
        if (name.endsWith('unsent')) await db.put({ _id: 'x' });
        else await db.allDocs({ include_docs: true });
        await db.close();
      }
      localStorage.setItem('vzoryLastSync', JSON.stringify(Object.fromEntries(names.map((name) => [`_pouch_${name}`, 1]))));
      await openTemplates({ appStart: true });
      const databases = (await indexedDB.databases()).flatMap(({ name }) => (names.includes(name?.slice(7) ?? '') ? [name] : []));

      const data = { t: [] };
      await templatesRepo.importVzory([
        { _id: 'a', title: 'Dvojník', data },
        { _id: 'b', title: 'Dvojník', data, shortcut: 'd1' },
        { _id: 'c', title: 'Dvojník', data, shortcut: 'd2' },
        { _id: 'd', title: 'Dvojník', data, shortcut: 'd1' },
        { _id: 'e', title: 'Dvojník', data, source: 'sada' },
        { _id: 'f', title: 'Pre ženy', if: 'pohlavie == "female"', tags: ['nález'] },
        { _id: 'g', title: 'Pokazená podmienka', if: '((' },
        { _id: 'h', title: 'Skrytý', hide: true },
      ]);
      await dedupTemplates();
      const left = (await templatesRepo.findAll(false, true)).map(({ id }) => id).join('');
      store.dispatch(actions.redUpsertPatient({ id: 'p', data: { id: 'p', code: '1', gender: 'male' } as never }));
      store.dispatch(actions.redSwitchCurrentPatient({ patientId: 'p' }));
      const fitting = (await templatesRepo.findAll(true)).map(({ id }) => id).join('');
      const found = {
        databases,
        left,
        fitting,
        ownFirst: (await templatesRepo.getByTitle('Dvojník')).map(({ id }) => id).join(''),
        own: (await templatesRepo.getByTitle('Dvojník', true)).length,
        byShortcut: (await templatesRepo.getByShortcut('d2')).map(({ id }) => id),
        tagged: await findTitles('', { stitky: { val: ' , nález' } }),
        untagged: (await findTitles('', { stitky: { val: ' , ' } })).length,
        hidden: await findTitles('skryty', { vsetky: { val: '' } }),
      };
      // A repair makes the database anew, also for those who don't exchange templates all the time.
      localStorage.setItem('skipSyncVzory', '1');
      await fixTemplatesDb();
      while (!templatesRepo.isRemoteSyncCompleted()) await new Promise((done) => setTimeout(done, 100));
      return { ...found, repaired: (await templatesRepo.findAll(false, true)).map(({ id }) => id).join('') };
    },
  );
  expect(result).toEqual({
    databases: ['_pouch_templates_123_old', '_pouch_templates_12_unsent'],
    left: 'bcefgh',
    fitting: 'bce',
    ownFirst: 'bce',
    own: 2,
    byShortcut: ['c'],
    tagged: ['Pre ženy'],
    untagged: 5,
    hidden: ['Skrytý'],
    repaired: 'bcfgh', // the set of "e" is none of the user's
  });
});

test('yesterday’s patients leave the user’s own waiting rooms alone; without replication the list still follows', async () => {
  const server = await servePractice();
  const workstation = await browser.addWorkstation();
  const first = await workstation.openWindow(server, 'doktor', { stackSyncMode: 2 });
  await first.run(async ({ PouchDB }) => {
    const db = new PouchDB('stack');
    const ct = '2020-01-01T08:00:00.000Z';
    await db.bulkDocs([
      { _id: 'own', stackId: 'a10482', patientId: '1', ct },
      { _id: 'colleague', stackId: 'b99999', patientId: '2', ct },
    ]);
    await db.close();
  });
  const ids = () =>
    first.run(async ({ PouchDB }) =>
      (await new PouchDB('stack').allDocs({ include_docs: true })).rows.map(({ id }) => id).filter((id) => !id.startsWith('_')),
    );
  await first.run(({ initStack }) => initStack());
  await vi.waitFor(async () => expect(await ids()).toEqual(['colleague']), { timeout: 20_000, interval: 200 });

  // Nor does a computer whose clock is a month ahead take today's patients for old ones.
  await first.run(({ stackRepo }) => stackRepo.add({ patientId: '4', lastName: 'Dnešná' }));
  const beside = await (await browser.addWorkstation()).openWindow(server);
  await beside.run(({ initStack }) => initStack());
  await vi.waitFor(async () => expect(await beside.run(({ waitingRoom }) => waitingRoom())).toHaveLength(1)); // the server has her
  const fast = await browser.addWorkstation();
  await fast.context.clock.setFixedTime(Date.now() + 30 * 24 * 3_600_000);
  const ahead = await fast.openWindow(server);
  await ahead.run(({ initStack }) => initStack());
  await vi.waitFor(async () => expect(await ahead.run(({ waitingRoom }) => waitingRoom())).toMatchObject([{ lastName: 'Dnešná' }]));

  const alone = await (await browser.addWorkstation()).openWindow(server, 'doktor', { stackSyncMode: 0 });
  await alone.run(({ initStack }) => initStack());
  await alone.run(({ stackRepo }) => stackRepo.add({ patientId: '3', lastName: 'Malá' }));
  await vi.waitFor(async () => expect(await alone.run(({ waitingRoom }) => waitingRoom().length)).toBe(1), {
    timeout: 20_000,
    interval: 100,
  });
});
