import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { servePractice } from './served-practice.ts';
import { newFolder } from './server-process.ts';

test('hello offers the updates that lie beside the data, and nothing else is handed out', async () => {
  const data = newFolder();
  const { url, call } = await servePractice(data);
  const offered = async (version = '7.15.2') => (await call('GET', `/api/hello?uiVer=VeskUI%20${version}`)).body.upgrade;
  expect(await offered()).toEqual({ requireUpgrade: false, updates: {} });

  mkdirSync(join(data, 'updates'));
  const updates = { 'ui-win': { 'veskui 8.exe': { ver: '8.0.0', type: 'nsis' } } };
  writeFileSync(join(data, 'updates', 'manifest.json'), `\ufeff${JSON.stringify({ requireUpgrade: true, updates })}`);
  writeFileSync(join(data, 'updates', 'veskui 8.exe'), 'installer');
  expect(await offered()).toEqual({ requireUpgrade: true, updates });
  expect(await offered('8.0.0')).toEqual({ requireUpgrade: false, updates });
  const get = async (path: string) => {
    const answer = await fetch(`${url}/${path}`);
    return answer.ok ? answer.text() : answer.status;
  };
  expect(await get('updates/veskui%208.exe')).toBe('installer');
  expect(await get('site/o/aktualizacii')).toContain('href="/updates/veskui%208.exe"');
  for (const path of ['updates/..%2fpractice.db', 'updates/missing.exe', 'updates/', 'site/w/other'])
    expect([path, await get(path)]).toEqual([path, expect.any(Number)]);
  expect(await get('site/w/podpora')).toContain('Vzdialená podpora');

  writeFileSync(join(data, 'updates', 'manifest.json'), '{"updates": {');
  expect(await offered()).toEqual({ requireUpgrade: false, updates: {} });
});
