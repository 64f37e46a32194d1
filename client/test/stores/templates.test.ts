import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { servePractice } from '../../../server/test/served-practice.ts';
import { startBrowser, type Window } from './workstation.ts';

let browser: Awaited<ReturnType<typeof startBrowser>>;
beforeAll(async () => {
  browser = await startBrowser();
}, 180_000);
afterEach(() => browser.closeWorkstations());
afterAll(() => browser.close());

const open = (window: Window, options: object = {}) => window.run((stores, given) => stores.openTemplates(given), options);
const find = (window: Window, text: string) => window.run((stores, given) => stores.findTitles(given), text);
const put = (window: Window, template: object) => window.run((stores, given) => stores.templatesRepo.put(given), template);

test('a template written in one window is found in the others, and a private one leaves its owner only for the server', async () => {
  const server = await servePractice();
  const [one, other] = [await browser.addWorkstation(), await browser.addWorkstation()];
  const doctor = await one.openWindow(server);
  const beside = await one.openWindow(server);
  const nurse = await other.openWindow(server, 'sestra');
  for (const window of [doctor, beside, nurse]) await open(window);
  await put(doctor, { title: 'Angína – kontrola', shortcut: 'ang' });
  await put(doctor, { title: 'Súkromné poznámky', shortcut: 'suk', owner: 'doktor', allowedUsers: ['doktor'] });
  expect(await find(doctor, 'angina')).toEqual(['Angína – kontrola']);
  await vi.waitFor(
    async () => {
      expect(await find(beside, 'ANG kontr')).toEqual(['Angína – kontrola']);
      expect(await find(nurse, 'ang')).toEqual(['Angína – kontrola']);
    },
    { timeout: 120_000, interval: 1000 },
  );
  expect(await nurse.run((stores) => stores.templatesRepo.findAll(false, true).then((rows) => rows.map(({ doc }) => doc.title)))).toEqual([
    'Angína – kontrola',
  ]);
});

test('who has just started the program finds the templates that were here before, however slow the server is', async () => {
  const server = await servePractice();
  const computer = await browser.addWorkstation();
  const before = await computer.openWindow(server);
  await open(before);
  await put(before, { title: 'Angína – kontrola' });
  await before.close();
  await computer.context.route(/amb-templs/, () => {}); // no answer comes
  const window = await computer.openWindow(server);
  await window.run((stores) => void stores.openTemplates());
  await vi.waitFor(async () => expect(await find(window, 'ang')).toEqual(['Angína – kontrola']));
  const told = await window.run(async ({ templatesRepo }) => (await templatesRepo.search({ text: 'iné', hints: {} })).queryInfo);
  expect(told).toEqual(['Počkajte kým sa vzory synchronizujú']);
});

const titles = (window: Window) =>
  window.run((stores) => stores.templatesRepo.findAll(false, true).then((rows) => rows.map(({ doc }) => doc.title).sort()));

test('who may not have a template any more loses it, as everybody does when it is deleted; nothing that was written goes', async () => {
  const server = await servePractice();
  const [one, other] = [await browser.addWorkstation(), await browser.addWorkstation()];
  const doctor = await one.openWindow(server);
  const nurse = await other.openWindow(server, 'sestra');
  for (const window of [doctor, nurse]) await open(window);
  const seen = (window: Window, expected: readonly string[]) =>
    vi.waitFor(async () => expect(await titles(window)).toEqual(expected), { timeout: 10_000, interval: 200 });
  for (const title of ['Spoločný', 'Obmedzený', 'Zmazaný']) await put(doctor, { title, owner: 'doktor' });
  await seen(nurse, ['Obmedzený', 'Spoločný', 'Zmazaný']);

  await doctor.run(async ({ templatesRepo }) => {
    const [limited] = await templatesRepo.getByTitle('Obmedzený');
    await templatesRepo.put({ ...limited?.doc, allowedUsers: ['gynekolog'] });
    const [deleted] = await templatesRepo.getByTitle('Zmazaný');
    await templatesRepo.remove(deleted?.id ?? '');
  });
  await seen(nurse, ['Spoločný']);
  await seen(doctor, ['Obmedzený', 'Spoločný']);

  // Both change the same template while they can't reach each other.
  for (const { context } of [one, other]) await context.setOffline(true);
  const change = (window: Window, content: string) =>
    window.run(async ({ templatesRepo }, given) => {
      const row = (await templatesRepo.findAll()).find(({ doc }) => doc.title === 'Spoločný');
      await templatesRepo.put({ ...row?.doc, content: given });
    }, content);
  await change(doctor, 'od lekára');
  await change(nurse, 'od sestry');
  for (const { context } of [one, other]) await context.setOffline(false);
  const contents = (window: Window) =>
    window.run((stores) =>
      stores.templatesRepo.findAll().then((rows) =>
        rows
          .map(({ doc }) => doc.content)
          .filter(Boolean)
          .sort(),
      ),
    );
  for (const window of [doctor, nurse]) {
    await vi.waitFor(async () => expect(await contents(window)).toEqual(['od lekára', 'od sestry']), { timeout: 30_000, interval: 500 });
  }
  const told = await Promise.all([doctor, nurse].map((window) => window.run((stores) => stores.messages())));
  expect(told.filter((messages) => messages.some((text) => String(text).includes('druhá verzia')))).toHaveLength(1);

  // A page that still has an earlier version doesn't write over the present one.
  await doctor.run(async ({ templatesRepo }) => {
    const [row] = await templatesRepo.getByTitle('Spoločný');
    await templatesRepo.put({ ...row?.doc, content: 'novší' });
    await templatesRepo.put({ ...row?.doc, content: 'starší' });
  });
  expect(await contents(doctor)).toEqual(expect.arrayContaining(['novší', 'starší']));
});

test('a refused credential leaves what was not sent yet, and it reaches the server later', async () => {
  const server = await servePractice();
  const workstation = await browser.addWorkstation();
  const refused = { url: server.url, login: async (name?: string) => ({ ...(await server.login(name)), replicationToken: 'wrong' }) };
  const first = await workstation.openWindow(refused);
  await open(first);
  await put(first, { title: 'Neodoslaný', shortcut: 'neo' });
  await first.close();

  const second = await workstation.openWindow(refused);
  await open(second, { appStart: true });
  expect(await find(second, 'neo')).toEqual(['Neodoslaný']);
  expect(await second.run((stores) => stores.messages())).toContainEqual(expect.stringContaining('nepodarilo synchronizovať'));
  // Not even a repair loses it.
  await second.run((stores) => stores.fixTemplatesDb());
  expect(await find(second, 'neo')).toEqual(['Neodoslaný']);
  await second.close();

  await open(await workstation.openWindow(server));
  const nurse = await (await browser.addWorkstation()).openWindow(server, 'sestra');
  await open(nurse);
  expect(await find(nurse, 'neo')).toEqual(['Neodoslaný']);
});
