import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { openConfig } from '../config.ts';
import type { Host } from '../host.ts';
import { createRunProgram, type RunProgram } from '../run-program.ts';
import { initVpn } from '../vpn.ts';
import { fakePrograms } from './desktop/programs.ts';
import { fakeShell } from './fake-shell.ts';

const interfaces = vi.hoisted(() => ({ addresses: () => [] as string[] }));
vi.mock('node:os', async (original) => ({
  ...(await original<typeof import('node:os')>()),
  networkInterfaces: () => ({ vesk: interfaces.addresses().map((address) => ({ address, internal: false })) }),
}));

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'vpn-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

const FAILED = 'Nebolo možné nadviazať vzdialené spojenie.';
const KEY = Buffer.alloc(32, 7).toString('base64');
const TUNNEL = { ip: '10.9.0.2/24', pub: KEY, allow: '10.9.0.0/24, 192.168.1.0/24', endpoint: 'vpn.example:51820' };

function start({ run = fakePrograms().run, platform = 'linux' }: { run?: RunProgram; platform?: NodeJS.Platform } = {}) {
  const { shell, sent, call } = fakeShell();
  const config = openConfig(folder);
  const shared = new Map<string, unknown>();
  const closing: (() => Promise<unknown>)[] = [];
  const log = vi.fn();
  const host = {
    ...{ config, log, userData: folder, applicationFolder: folder },
    shell: { ...shell, shared },
    atEnd: (close: () => Promise<unknown>) => closing.push(close),
  };
  initVpn(host as unknown as Host, { platform, environment: {}, run });
  return {
    ...{ config, shared, log },
    seal: (message: string, pub?: string) => call('ui-encrypt-for', { message, pub }) as Promise<Uint8Array | false>,
    open: async (tunnel: object) => {
      await call('ui-vpn-start', { tunnel });
      return sent.splice(0).map(({ channel, payload }) => [channel, (payload as { status: unknown }).status]);
    },
    end: () => Promise.all(closing.map((close) => close())),
  };
}

/** A `wg-quick` that notes how it is called, and brings the address up where `up` says so. */
function installWgQuick(up: string) {
  const [calls, isUp] = [join(folder, 'calls'), join(folder, 'is-up')];
  writeFileSync(join(folder, 'wg-quick'), `#!/bin/sh\necho "$1 $2" >> ${calls}\n[ $1 = down ] && rm -f ${isUp} && exit\n${up}\n`);
  chmodSync(join(folder, 'wg-quick'), 0o755);
  interfaces.addresses = () => (existsSync(isUp) ? ['10.9.0.2'] : []);
  return {
    run: createRunProgram({ PATH: `${folder}:${process.env.PATH}` }),
    calls: () => {
      const lines = existsSync(calls) ? readFileSync(calls, 'utf8').replaceAll(` ${folder}/vesk.conf`, '').split('\n') : [];
      rmSync(calls, { force: true });
      return lines.filter(Boolean);
    },
    isUp,
  };
}
const SUCCESS = [['vpn-status', true]];
const FAILURE = [['vpn-status', FAILED]];

test('a tunnel comes up, is used again, set up anew where asked, and ends once with the program', async () => {
  const { run, calls, isUp } = installWgQuick('touch $(dirname $2)/is-up; exit 1');
  const { open, end, config } = start({ run });
  expect(await open({ ...TUNNEL, keepalive: 25 })).toEqual(SUCCESS);
  const file = join(folder, 'vesk.conf');
  expect(statSync(file).mode & 0o777).toBe(0o600);
  expect(readFileSync(file, 'utf8').split('\n')).toEqual([
    ...['[Interface]', `PrivateKey = ${config.get('secretKey')}`, 'Address = 10.9.0.2/24', ''],
    ...['[Peer]', `PublicKey = ${KEY}`, `AllowedIPs = ${TUNNEL.allow}`, 'Endpoint = vpn.example:51820', 'PersistentKeepalive = 25', ''],
  ]);
  expect(calls()).toEqual(['down', 'up']);
  expect(await open(TUNNEL)).toEqual(SUCCESS);
  expect(calls()).toEqual([]);
  expect(await Promise.all([open({ ...TUNNEL, forceReconnect: true }), open({ ...TUNNEL, forceReconnect: true })])).toHaveLength(2);
  expect(calls()).toEqual(['down', 'up', 'down', 'up']);
  expect(readFileSync(file, 'utf8')).not.toContain('Keepalive');
  await end();
  expect([calls(), existsSync(isUp)]).toEqual([['down'], false]);

  expect(await open({ ...TUNNEL, keep: true })).toEqual(SUCCESS);
  await end();
  expect(calls()).toEqual(['down', 'up']);
});

test('a tunnel that does not come up is no success, whatever the program says', async () => {
  for (const up of ['exit 1', 'touch $(dirname $2)/is-up; exit 2']) expect(await start(installWgQuick(up)).open(TUNNEL)).toEqual(FAILURE);
  rmSync(join(folder, 'is-up'));
  rmSync(join(folder, 'wg-quick'));
  expect(await start({ run: createRunProgram({ PATH: folder }) }).open(TUNNEL)).toEqual(FAILURE);
}, 30_000);

test('a program that takes too long ends with all that it has started, after cleaning up', async () => {
  const script = "trap 'echo cleaned; exit' TERM; sleep 60; true";
  const { output } = await createRunProgram(process.env)('sh', ['-c', script], { alone: true, patience: 3_000 }); // it has to come as far as the trap
  expect(output).toBe('cleaned\n');
});

test('nothing but what a tunnel can have reaches the file that is followed with administrator rights', async () => {
  const { calls, run } = fakePrograms();
  const { open } = start({ run });
  const injected = '\nPostUp = touch /tmp/x';
  for (const wrong of [
    { ip: `10.9.0.2/24${injected}` },
    { ip: '10.9.0.2' },
    { ip: '10.9.0.2/33' },
    { pub: `${KEY}${injected}` },
    { pub: KEY.slice(4) },
    { allow: `10.9.0.0/24,${injected}` },
    { allow: `10.9.0.0/24${injected}` },
    { allow: 'all' },
    { endpoint: `vpn.example:51820${injected}` },
    { endpoint: 'vpn example:1' },
    { keepalive: `25${injected}` },
    { connectTimeout: '5 & calc' },
  ])
    expect([wrong, await open({ ...TUNNEL, ...wrong })]).toEqual([wrong, FAILURE]);
  expect([calls, existsSync(join(folder, 'vesk.conf'))]).toEqual([[], false]);
});

test('on Windows one batch with administrator rights takes the old tunnel down and sets the new one up', async () => {
  writeFileSync(join(folder, 'elevate.exe'), '');
  const isThere = (answer: boolean) => ({ output: Buffer.from(JSON.stringify({ answer })).toString('base64') });
  const programs = fakePrograms(isThere(false), {}, isThere(true), {}, isThere(true));
  const batches: string[][] = [];
  interfaces.addresses = () => (batches.length > 0 ? ['10.9.0.2'] : []);
  const run: RunProgram = async (file, args, options) => {
    if (file.endsWith('elevate.exe')) {
      expect(args).toEqual(['-wait', join(folder, 'wg-vesk.cmd')]);
      batches.push(readFileSync(join(folder, 'wg-vesk.cmd'), 'utf8').split('\r\n'));
    }
    return programs.run(file, args, options);
  };
  const { open, end } = start({ run, platform: 'win32' });
  expect(await open({ ...TUNNEL, connectTimeout: 30 })).toEqual(SUCCESS);
  expect(await open({ ...TUNNEL, connectTimeout: 5, forceReconnect: true })).toEqual(SUCCESS);
  await end();
  const program = '"C:\\Program Files\\WireGuard\\wireguard.exe"';
  const install = `${program} /installtunnelservice "${folder}/vesk.conf"`;
  const uninstall = [`${program} /uninstalltunnelservice "vesk"`, 'ping 127.0.0.1 -n 3 > nul'];
  expect(batches).toEqual([
    ['chcp 65001', install, 'ping 127.0.0.1 -n 31 > nul'],
    ['chcp 65001', ...uninstall, install, 'ping 127.0.0.1 -n 16 > nul'],
    ['chcp 65001', ...uninstall],
  ]);
});

test('messages are sealed for the exchange service as its own library does it', async () => {
  writeFileSync(join(folder, 'config.json'), JSON.stringify({ secretKey: KEY }));
  const { seal, shared, config } = start();
  expect(shared.get('publicKey')).toBe('E75P6uryBMf9M1j8nAByGIHRdCeBKCJ+xnTzf3/pe20=');
  expect(await seal('1798694048421')).toBe(false);
  const recipient = 'j0DFrbaPJWJK5bIU6nZ6bslNgp09e14a0bpvPiE4KF8=';
  config.set('recipientPublicKey', recipient);
  const sealed = async (message: string, pub?: string) => Buffer.from((await seal(message, pub)) || []).toString('base64');
  expect(await sealed('1798694048421')).toBe('zMbktqtDKYzIkd+ehocl7+84KGc3rETSRAkaUQ0=');
  expect(await sealed('', recipient)).toBe('06cgMlpzxubgKdXAEHAu6w==');
  expect(await sealed('č')).toBe('y3AI4/RKrxYzN8FLXwyEy9M=');
  expect(await seal('1', recipient.slice(4))).toBe(false);
});

test('a computer keeps its key; a damaged one is neither replaced nor used, and the program starts all the same', async () => {
  const first = start();
  const { secretKey } = first.config.all();
  expect(start().shared.get('publicKey')).toBe(first.shared.get('publicKey'));
  expect(first.config.get('secretKey')).toBe(secretKey);

  first.config.set('secretKey', 'my dog');
  const { seal, open, log, config } = start();
  expect([await seal('1', KEY), await open(TUNNEL), config.get('secretKey')]).toEqual([false, FAILURE, 'my dog']);
  expect(JSON.stringify(log.mock.calls)).not.toContain('dog');
});
