import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { Config } from '../../config.ts';
import { initDocuments } from '../../documents.ts';
import type { Desktop, ShellWindow } from '../../shell/types.ts';
import { startShell, type TestShell } from '../shell/fixture.ts';
import { type Display, SMALL, startXvfb } from '../xvfb.ts';

let display: Display;
let running: TestShell;
let window: ShellWindow;
let server: Server;

beforeAll(async () => {
  server = createServer((_, response) => response.end('%PDF')).listen(0, '127.0.0.1');
  display = await startXvfb(SMALL);
  running = await startShell({ 'page.html': '<title>Karta</title><textarea autofocus></textarea>' }, { display: display.name });
  vi.stubEnv('VESK_DOCUMENTS_PATH', join(running.folder, 'docs'));
  const message = vi.fn(async () => 0);
  initDocuments({
    shell: running.shell,
    desktop: { dialogs: { message } } as unknown as Desktop,
    config: {} as Config,
    log: vi.fn(),
  });
  window = await running.shell.open({ name: 'main', hostAccess: true }, running.shell.pageUrl('page.html'));
}, 180_000);
afterAll(async () => {
  vi.unstubAllEnvs();
  await running?.stop();
  await display?.close();
  server?.close();
});

test('a page gets the path of a patient’s folder, and the user can paste it', async () => {
  const path = await window.evaluate(`host.sendSync('documents-copy-path', { code: '4711', patientId: 'p1', unique: false })`);
  expect(path).toBe(`${running.folder}/docs/4711/`);
  await window.focus();
  await vi.waitFor(
    async () => {
      await display.run('xdotool', 'key', 'ctrl+a', 'ctrl+v');
      expect(await window.evaluate(`document.querySelector('textarea').value`)).toBe(path);
    },
    { timeout: 20_000, interval: 300 },
  );
}, 180_000);

test('what lies at an address joins the documents', async () => {
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/a/n%C3%A1lez.pdf`;
  const answer = await window.evaluate(`new Promise((resolve) => {
    host.on('re:documents-upload', ({ code, data }) => resolve([code, data.count, data.lastFile instanceof Date]));
    host.send('documents-upload', { code: '4711', patientId: 'p1', type: 2, data: ['${address}', '${address}'] });
  })`);
  expect(answer).toEqual(['4711', 2, true]);
}, 180_000);
