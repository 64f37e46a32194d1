import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { boxCipher } from 'shared/nacl-box';
import { expect, test } from 'vitest';
import { servePractice } from './served-practice.ts';
import { newFolder } from './server-process.ts';

/** What the two keys below have in common. */
const COMMON = Buffer.from('scBJ0gOhBOVMiBrUKoPhDOMXhk5r4XaWZYRUZLO1V2o=', 'base64');
const [SERVICE_SECRET, COMPUTER_PUBLIC] = [Buffer.alloc(32, 7).toString('base64'), 'j0DFrbaPJWJK5bIU6nZ6bslNgp09e14a0bpvPiE4KF8='];

test('only a computer that proves its key and the time is told how a practice is reached', async () => {
  const data = newFolder();
  const { url } = await servePractice(data);
  const ask = async (instid: string, time: number, pub = COMPUTER_PUBLIC) => {
    const ts = { ...boxCipher(COMMON).encrypt(Buffer.from(String(time))) };
    const headers = { 'content-type': 'application/json' };
    return (await fetch(`${url}/kb/exchange/rc`, { method: 'POST', headers, body: JSON.stringify({ instid, pub, ts }) })).json();
  };
  const unknown = { error: 'Inštalácia 10001 nie je známa.' };
  expect(await ask('10001', Date.now())).toEqual(unknown);

  const practice = { server: 'http://10.9.0.1:4310', tunnel: { ip: '10.9.0.2/24' } };
  writeFileSync(join(data, 'remote-access.json'), JSON.stringify({ secretKey: SERVICE_SECRET, installations: { 10001: practice } }));
  expect(await ask('10001', Date.now())).toEqual(practice);
  const refused = { error: 'Počítač sa nepodarilo overiť. Skontrolujte jeho dátum a čas.' };
  expect(await ask('10001', Date.now() - 3_600_000)).toEqual(refused);
  expect(await ask('10001', Date.now(), SERVICE_SECRET)).toEqual(refused);
  expect(await ask('constructor', Date.now())).toEqual({ error: 'Inštalácia constructor nie je známa.' });
});
