/*
 * Sends a support ticket through the real form to a local HTTP server that plays the helpdesk,
 * then checks what arrived. The server shares two arrays with the tests: it takes its next status
 * from `answers` and puts received forms into `tickets`. The main window is a small page that
 * records what the program tells it and hands over its log when asked. A second test takes
 * pictures of pages with and without the hook for hiding patient data.
 */
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { openConfig } from '../../config.ts';
import type { Host } from '../../host.ts';
import type { ShellWindow } from '../../shell/types.ts';
import { decryptFromTar } from '../../support/archive.ts';
import { captureToFile } from '../../support/ticket.ts';
import { initSupport } from '../../support.ts';
import { startShell, type TestShell, until } from '../shell/fixture.ts';

let running: TestShell;
let helpdesk: Server;
let folder: string;
/** What the helpdesk gets, and how it answers next. */
const tickets: FormData[] = [];
/**
 * Statuses are used up from the front; once the list is empty the server answers 201.
 */
const answers: number[] = [];

/**
 * Besides recording calls, the page defines qvDoingScreenshot, which a page must have before a
 * picture of it is taken.
 */
const PAGE = `<title>Vesk</title><script>
  globalThis.calls = [];
  globalThis.qvDoingScreenshot = (on) => calls.push(on);
  host.on('e2ui', ({ type, payload }) => {
    calls.push(payload ? [type, payload] : type);
    if (type === 'give-log-for-ticket') host.send('ui-log-for-ticket', { currentUserName: 'doktor' });
  });
</script>`;

beforeAll(async () => {
  running = await startShell({
    'page.html': PAGE,
    'portal.html': '<p>Malá Eva 750101/1111',
    'res/support.html': readFileSync('res/support.html', 'utf8'),
  });
  helpdesk = createServer(async (request, response) => {
    const { 'content-type': type = '', authorization } = request.headers;
    // Wrapping the request in a Response lets the platform parse the multipart form; it needs the
    // original content type, because the boundary stands there.
    const body = new Response(request as unknown as BodyInit, { headers: { 'content-type': type } });
    const isRight = authorization === `Basic ${btoa('key:X')}` && request.url === '/desk/api/v2/tickets';
    // A request with a wrong key or path gets 404 and must not use up a prepared answer.
    const status = (isRight && answers.shift()) || 201;
    // The form is kept even when the answer is 500, so the failed attempts can be counted.
    if (isRight) tickets.push(await body.formData());
    response.writeHead(isRight ? status : 404, { location: 'https://desk.example/api/v2/tickets/17/' }).end('{}');
  }).listen(0, '127.0.0.1');
  await once(helpdesk, 'listening');
  folder = mkdtempSync(join(tmpdir(), 'support-'));
}, 180_000);
afterAll(async () => {
  await running?.stop();
  helpdesk.close();
  rmSync(folder, { recursive: true });
});
beforeEach(() => {
  // Emptied in place, since the server's handler writes to this same array.
  tickets.length = 0;
});

test('what the user writes to the support gets there, and nothing of it is lost while the helpdesk is down', async () => {
  const { shell } = running;
  const config = openConfig(folder);
  // The system picks the port, so the address is known only after listening. Its final slash must
  // not be doubled in the request path, and the error text names it without that slash.
  config.set('helpdeskUrl', `http://127.0.0.1:${(helpdesk.address() as AddressInfo).port}/desk/`);
  config.set('helpdeskKey', 'key');
  config.set('archivePassword', 'heslo');
  const boxes: string[] = [];
  // The ticket must come from emailSupport rather than email, and the blank after 123 must be gone
  // from the tag.
  const helloInfo: Host['helloInfo'] = { user: { email: 'a@b.example', emailSupport: 'doktor@b.example', customerInst: '123 ' } };
  const message = async ({ title, text }: { title: string; text: string }) => boxes.push(`${title}: ${text}`);
  initSupport({ shell, config, helloInfo, userData: folder, log: () => {}, desktop: { dialogs: { message } } } as unknown as Host);

  const main = await shell.open({ name: 'main', hostAccess: true }, shell.pageUrl('page.html#/patient/split?token=1'));
  const form = () =>
    until(async () => {
      const window = shell.window('support');
      // Focus in one of the fields shows that the form is ready to be filled.
      expect(await window?.evaluate('document.activeElement.id')).toMatch(/subject|description|from/);
      return window as ShellWindow;
    });
  // The braces keep `part` local to this script. requestSubmit, unlike submit, fires the submit
  // event that a page's handler listens for.
  const fill = (window: ShellWindow, expression: string) =>
    window.evaluate(`{ const part = (id) => document.getElementById(id); ${expression}; document.querySelector('form').requestSubmit(); }`);

  await main.evaluate(`host.send('support-key')`);
  // One submission is tried three times before the user sees an error, so three failures use up
  // all the attempts.
  answers.push(500, 500, 500);
  await fill(await form(), `part('subject').value = 'Nejde tlač'; part('description').value = 'Riadok\\nDruhý'; part('analyze').click()`);
  await until(() => expect(boxes).toEqual([expect.stringMatching(/^Chyba: .*\/desk\.$/)]));
  expect(tickets).toHaveLength(3);

  const again = await form();
  expect(await again.evaluate(`[part('subject').value, part('description').value, part('analyze').checked]`)).toEqual([
    'Nejde tlač',
    'Riadok\nDruhý',
    true,
  ]);
  // Nothing is typed again: the reopened form has to hold all that is needed, and this fourth
  // request gets 201.
  await fill(again, '');
  await until(() => expect(boxes[1]).toMatch(/^Informácia: /));
  expect(tickets).toHaveLength(4);
  const ticket = tickets[3] as FormData;
  // Names ending in [] can repeat and an object would keep just the last value, so tags and
  // attachments are checked apart.
  expect(Object.fromEntries([...ticket].filter(([name]) => !name.endsWith('[]')))).toEqual({
    ...{ email: 'doktor@b.example', subject: 'Nejde tlač', status: '2', priority: '2' },
    description: 'Riadok\r\nDruhý', // as forms are sent
  });
  // The route tag comes from #/patient/split?token=1 without its query, so the token stays out of
  // the ticket.
  expect(ticket.getAll('tags[]')).toEqual(['123', 'patient/split', 'test', expect.stringMatching(/^ui\d/), 'Vesk']);
  const [picture, archive] = ticket.getAll('attachments[]') as File[];
  expect([picture?.type, picture?.name, archive?.name]).toEqual(['image/jpeg', expect.stringMatching(/jpg$/), 'logs.enc']);
  writeFileSync(join(folder, 'logs.enc'), Buffer.from((await archive?.arrayBuffer()) as ArrayBuffer));
  // Unpacking with the configured password proves that the archive is readable; a rejection here
  // fails the test.
  await decryptFromTar({ file: join(folder, 'logs.enc'), outDir: join(folder, 'out'), password: 'heslo' });
  const calls = await main.evaluate<unknown[]>('calls');
  // The page is told to hide its data before the picture and to show it again afterwards.
  expect(calls.slice(0, 2)).toEqual([true, false]);
  // The id 17 is the last part of the Location header the server sent.
  expect(calls.at(-1)).toEqual(['analyze-vesk-issues', { ticketId: '17' }]);
}, 180_000);

test('there is no picture of a page that can not hide whom it shows', async () => {
  const { shell } = running;
  const pictureOf = async (page: string) =>
    captureToFile({ shell, log: () => {} }, await shell.open({ name: `print-${page}`, hostAccess: true }, shell.pageUrl(`${page}.html`)));
  // The portal page has no qvDoingScreenshot, so the answer is false instead of a file name.
  expect(await pictureOf('portal')).toBe(false);
  expect(await pictureOf('page')).toMatch(/jpg$/);
}, 180_000);
