import { lookup } from 'node:dns/promises';
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { createServer, request } from 'node:http';
import type { AddressInfo } from 'node:net';
import { hostname, tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { servePages } from '#shell/page-server';
import { createParts } from '#shell/parts';
import { startShell, type TestShell, until } from './fixture.ts';

let running: TestShell;
beforeAll(async () => {
  running = await startShell({
    'page.html': '<title>Page</title><h1 style="break-after: page">one</h1><h1>two</h1>',
    'wide/page.html': '<title>Wide</title><style>@page { size: 100mm 50mm }</style>',
  });
}, 180_000);
afterAll(() => running?.stop(), 180_000);

const page = (path: string) => running.shell.pageUrl(path);

test('the server of own pages gives out these alone, and to the shell alone', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'vesk-served-'));
  mkdirSync(join(folder, 'pages', '.hidden'), { recursive: true });
  writeFileSync(join(folder, 'pages', 'ž a.html'), 'own');
  writeFileSync(join(folder, 'pages', '.hidden', 'a.html'), 'hidden');
  writeFileSync(join(folder, 'secret.html'), 'secret');
  symlinkSync(join(folder, 'secret.html'), join(folder, 'pages', 'link.html'));
  const server = await servePages(
    join(folder, 'pages'),
    createParts(() => false),
  );
  const get = (path: string, host = 'vesk.localhost') =>
    new Promise<string>((resolve, reject) => {
      request({ port: server.port, host: '127.0.0.1', path, headers: { host } }, async (response) => {
        let text = '';
        for await (const data of response) text += data;
        resolve(`${response.statusCode} ${text}`);
      })
        .on('error', reject)
        .end();
    });
  expect(await get('/%C5%BE%20a.html?query')).toBe('200 own');
  for (const path of [
    '/../secret.html',
    '/%2e%2e/secret.html',
    '/..%2fsecret.html',
    '/..%5csecret.html',
    '/link.html',
    '/.hidden/a.html',
    '/',
    '/%',
    '/~part/x',
  ])
    expect(await get(path), path).toBe('404 ');
  // What a page of another address could reach by leading its own name here.
  expect(await get('/%C5%BE%20a.html', `127.0.0.1:${server.port}`)).toBe('403 ');
  await server.close();
  rmSync(folder, { recursive: true });
});

test('a page that can not be loaded is reported, and is not taken for one', { timeout: 180_000 }, async () => {
  // A port that is taken at one address of this computer isn't given to anybody at the others.
  const elsewhere = createServer().listen(0, '127.0.0.1');
  await new Promise((resolve) => elsewhere.once('listening', resolve));
  const url = `http://127.0.0.2:${(elsewhere.address() as AddressInfo).port}/`;

  const window = await running.shell.open({ name: 'main', hostAccess: true }, url);
  const failed = vi.fn();
  window.on('load-failed', failed); // in time, though the load is over
  await until(() => expect(failed).toHaveBeenCalledWith({ url, code: -102, text: 'ERR_CONNECTION_REFUSED' }));
  await expect(window.pdf()).rejects.toThrow(url);
  await expect(window.load(url)).rejects.toThrow('ERR_CONNECTION_REFUSED');
  await window.load(page('page.html'));
  expect(window.title).toBe('Page');
  expect(failed).toHaveBeenCalledTimes(2);
  elsewhere.close();
});

test('where a page leads is asked of the host', { timeout: 180_000 }, async () => {
  const window = await running.shell.open({ name: 'main', hostAccess: true }, page('page.html'));
  const asked: string[] = [];
  const end = window.on('navigate', (url) => {
    asked.push(url);
    return url.endsWith('wide/page.html');
  });
  await window.evaluate('void (location.href = "about:blank")');
  await until(() => expect(asked).toHaveLength(1));
  await window.evaluate('void (location.href = "http://127.0.0.1:9/outside")');
  await until(() => expect(asked).toHaveLength(2));
  await window.evaluate('void (location.hash = "place")');
  await window.evaluate('void location.reload()');
  await window.evaluate('void (location.href = "wide/page.html")');
  await until(() => expect(window.title).toBe('Wide'));
  expect(asked).toEqual(['about:blank', 'http://127.0.0.1:9/outside', page('wide/page.html')]);
  await window.load('about:blank'); // by the host, which isn't asked
  expect(window.url).toBe('about:blank');
  expect(asked).toHaveLength(3);
  end();
});

describe('a page as a document', { timeout: 180_000 }, () => {
  const sizes = (pdf: Buffer) =>
    [...pdf.toString('latin1').matchAll(/\/MediaBox \[([\d. ]+)\]/g)].map(([, box]) =>
      box
        ?.split(' ')
        .slice(2)
        .map((side) => Math.round((Number(side) / 72) * 25.4)),
    );

  test('PDF', async () => {
    const window = await running.shell.open({ name: 'main', hostAccess: true }, page('page.html'));
    expect(sizes(await window.pdf({ paperWidth: 8.27, paperHeight: 11.69, landscape: true }))).toEqual([
      [297, 210],
      [297, 210],
    ]);
    await window.load(page('wide/page.html'));
    expect(sizes(await window.pdf({ preferCssPageSize: true }))).toEqual([[100, 50]]);
  });

  test('picture', async () => {
    const window = await running.shell.open({ name: 'main', hostAccess: true }, page('page.html'));
    const png = await window.capture({ format: 'png', width: 200 });
    expect(png.subarray(1, 4).toString()).toBe('PNG');
    expect(png.readUInt32BE(16)).toBe(200);
    expect((await window.capture()).readUInt16BE(0)).toBe(0xffd8);
  });
});

/** This computer's own name, where it leads to the computer itself: an address that browsers don't trust without TLS. */
const own = await lookup(hostname()).catch(() => undefined);

test.skipIf(!own?.address.startsWith('127.'))(
  'a plain http server logged in to counts as secure from the next start on',
  { timeout: 180_000 },
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'vesk-secure-'));
    const server = createServer((_, response) => response.end('<title>Server</title>')).listen(0, own?.address);
    await new Promise((resolve) => server.once('listening', resolve));
    const origin = `http://${hostname()}:${(server.address() as AddressInfo).port}`;
    for (const secure of [false, true]) {
      const { shell, stop } = await startShell({}, { folder });
      shell.allowOrigin(origin);
      const window = await shell.open({ name: 'main', hostAccess: true }, origin);
      expect(await window.evaluate('[isSecureContext, typeof host]')).toEqual([secure, 'object']);
      if (secure) {
        const camera = () => window.evaluate('navigator.permissions.query({ name: "camera" }).then(({ state }) => state)');
        expect(await camera()).toBe('granted');
        shell.disallowOrigin(origin);
        await expect.poll(camera).toBe('prompt');
      }
      await stop();
    }
    server.close();
    rmSync(folder, { recursive: true, force: true });
  },
);

test('what pages store survives a restart, each folder has its own, and all of it can be cleared', { timeout: 180_000 }, async () => {
  const folder = mkdtempSync(join(tmpdir(), 'vesk-kept-'));
  const pages = { 'page.html': '<title>Kept</title>' };
  const stored = async ({ shell }: TestShell) => {
    const window = await shell.open({ name: 'main', hostAccess: true }, shell.pageUrl('page.html'));
    return window.evaluate('[localStorage.getItem("key"), document.cookie]');
  };
  const first = await startShell(pages, { folder });
  expect(await stored(first)).toEqual([null, '']);
  await first.shell.window('main')?.evaluate('void (localStorage.setItem("key", "word"), document.cookie = "a=b; max-age=1000")');
  await first.stop();

  const again = await startShell(pages, { folder });
  expect(await stored(again)).toEqual(['word', 'a=b']);
  // At the same time: another folder, and a second program with the same one.
  expect(await stored(running)).toEqual([null, '']);
  const beside = await startShell(pages, { folder });
  expect(await stored(beside)).toEqual([null, '']);
  await beside.shell.stop();

  const window = again.shell.window('main');
  await again.shell.clearStorage();
  expect(again.shell.window('main')).toBe(window);
  await until(async () => expect(await window?.evaluate('document.title')).toBe('Kept'));
  expect(await stored(again)).toEqual([null, '']);
  await again.stop();
  await beside.stop();
  rmSync(folder, { recursive: true, force: true });
});
