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
  list = '{"servers":[{"_id":2,"id":"https://md.local:3000"}]}';
  expect(start().accept('https://md.local:3000/api/', 'C')).toBe(true);
  list = 'unreadable';
  expect(start().accept('https://md.local:3000/api/', 'C')).toBe(false);
});
