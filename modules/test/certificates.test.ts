import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { createCertificates, listedServers } from '../certificates.ts';
import { openConfig } from '../config.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'certificates-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

test('a server of the list keeps the certificate of its first login, until it is entered anew', () => {
  let list = '{"servers":[{"_id":1,"id":"https://md.local:3000/"}]}';
  const start = () => createCertificates(openConfig(folder), () => listedServers(list));
  const certificates = start();
  expect(certificates.accept('https://elsewhere.sk/', 'A')).toBe(false);
  expect(certificates.accept('https://md.local/', 'A')).toBe(false);
  expect(certificates.accept('https://md.local:3000/_status', 'A')).toBe(true);
  expect(certificates.accept('https://md.local:3000/_status', 'B')).toBe(true); // nothing was entrusted to it yet
  certificates.settle('https://md.local:3000/ui/');
  expect(start().accept('https://md.local:3000/api/', 'A')).toBe(false);
  expect(start().accept('https://md.local:3000/api/', 'B')).toBe(true);
  expect(start().accept('wss://md.local:3000/primus', 'B')).toBe(true);
  list = '{"servers":[{"_id":2,"id":"https://md.local:3000"}]}';
  expect(start().accept('https://md.local:3000/api/', 'C')).toBe(true);
  list = 'unreadable';
  expect(start().accept('https://md.local:3000/api/', 'C')).toBe(false);
});

test('a renewed certificate is refused until the user takes just that one', () => {
  const start = () => createCertificates(openConfig(folder), () => [{ _id: 1, id: 'https://md.local:3000/' }]);
  const [url, other] = ['https://md.local:3000/_status', 'https://other.local/'];
  const certificates = start();
  certificates.accept(url, 'A');
  certificates.settle(url);
  expect(certificates.refused(url)).toBeUndefined();

  expect(certificates.accept(url, 'B')).toBe(false);
  const refused = start().refused(url); // it is known after a restart, too
  expect(refused).toEqual({ fingerprint: 'B', since: expect.any(Number) });
  certificates.replace(url, 'C');
  certificates.replace(other, 'B');
  expect([certificates.accept(url, 'B'), certificates.refused(url), certificates.refused(other)]).toEqual([false, refused, undefined]);

  // The old one is back: there is nothing left to ask.
  expect([certificates.accept(url, 'A'), certificates.refused(url)]).toEqual([true, undefined]);

  certificates.accept(url, 'B');
  certificates.replace(url, 'B');
  expect([start().accept(url, 'B'), start().accept(url, 'A')]).toEqual([true, false]);
});
