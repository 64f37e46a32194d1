import { createPrivateKey, createPublicKey, diffieHellman, randomBytes } from 'node:crypto';
import { isIP, isIPv4 } from 'node:net';
import { networkInterfaces } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { isRecord } from 'shared/is-record';
import { boxCipher, secretKeyFile } from 'shared/nacl-box';
import type { Host } from '#host';
import { replaceFile } from '#json-file';
import { runElevated } from '#programs';
import { powershell } from '#shell/desktop/powershell';
import { computer, type System } from '#shell/desktop/system';

const FAILED = 'Nebolo možné nadviazať vzdialené spojenie.';
const MAIN = ['main'];

const TUNNEL = 'vesk';
const PROGRAM = '"C:\\Program Files\\WireGuard\\wireguard.exe"';
/** Seconds that the tunnel gets at least. */
const SHORTEST_CONNECT = 15;
/** How long the address of a started tunnel may take to appear. */
const APPEARS_MS = 3_000;
/** The system asks the user whether the tunnel may be taken down, as the program ends. */
const CONSENT_MS = 60_000;

/** The way into a practice's network, as the exchange service describes it. */
interface Tunnel {
  /** The client's address in the tunnel, with its prefix length. */
  readonly ip: string;
  readonly pub: string;
  readonly allow: string;
  readonly endpoint: string;
  readonly keepalive: number;
  /** It stays when the program ends. */
  readonly keep: boolean;
  readonly forceReconnect: boolean;
  readonly connectTimeout: number;
}

const isRange = (text: string, isAddress: (address: string) => unknown) => {
  const [address = '', length = '', ...more] = text.split('/');
  return Boolean(isAddress(address)) && /^\d{1,3}$/.test(length) && Number(length) <= (isIPv4(address) ? 32 : 128) && more.length === 0;
};
const isEndpoint = (text: string) => {
  const [, host = '', port] = /^(.+):(\d{1,5})$/.exec(text) ?? [];
  return (/^[\w.-]+$/.test(host) || (/^\[.+\]$/.test(host) && isIP(host.slice(1, -1)) === 6)) && Number(port) <= 0xffff;
};

/** What comes from outside ends in a file that is followed with administrator rights: only what a tunnel can have is let through. */
export function readTunnel(given: unknown): Tunnel {
  if (!isRecord(given)) throw new Error('no tunnel is described');
  const text = (name: string, isValid: (value: string) => boolean) => {
    const value = given[name];
    if (typeof value !== 'string' || /[\r\n]/.test(value) || !isValid(value)) throw new Error(`the tunnel's ${name} is not valid`);
    return value;
  };
  const whole = (name: string) => {
    const value = given[name] ?? 0;
    if (!/^\d{1,5}$/.test(String(value))) throw new Error(`the tunnel's ${name} is no whole number`);
    return Number(value);
  };
  return {
    ip: text('ip', (value) => isRange(value, isIPv4)),
    pub: text('pub', (value) => /^[A-Za-z0-9+/]{43}=$/.test(value)),
    allow: text('allow', (value) => value.split(',').every((range) => isIP(range.trim()) || isRange(range.trim(), isIP))),
    endpoint: text('endpoint', isEndpoint),
    keepalive: whole('keepalive'),
    keep: given.keep === true,
    forceReconnect: given.forceReconnect === true,
    connectTimeout: whole('connectTimeout'),
  };
}

type Surroundings = Pick<Host, 'log' | 'userData' | 'applicationFolder'>;

/** The tunnel to a practice. How it is started and stopped is the system's matter. */
export class Wireguard {
  protected readonly host: Surroundings;
  protected readonly system: System;
  protected readonly tunnel: Tunnel;
  readonly #secretKey: string;

  constructor(host: Surroundings, secretKey: string, tunnel: Tunnel, system: System) {
    this.host = host;
    this.#secretKey = secretKey;
    this.tunnel = tunnel;
    this.system = system;
  }

  static create(host: Surroundings, secretKey: string, tunnel: Tunnel, system = computer): Wireguard {
    const Kind = ['linux', 'darwin'].includes(system.platform) ? WireguardLinux : WireguardWindows;
    return new Kind(host, secretKey, tunnel, system);
  }

  isConnected(): boolean {
    const [address] = this.tunnel.ip.split('/');
    return Object.values(networkInterfaces()).some((all) => all?.some((one) => !one.internal && one.address === address));
  }

  defaultConfigOutput(): string {
    return join(this.host.userData, `${TUNNEL}.conf`);
  }

  protected get lineEnd(): string {
    return this.system.platform === 'win32' ? '\r\n' : '\n';
  }

  prepareConfig(): void {
    const { ip, pub, allow, endpoint, keepalive } = this.tunnel;
    const lines = [
      ...['[Interface]', `PrivateKey = ${this.#secretKey}`, `Address = ${ip}`, ''],
      ...['[Peer]', `PublicKey = ${pub}`, `AllowedIPs = ${allow}`, `Endpoint = ${endpoint}`],
      ...(keepalive ? [`PersistentKeepalive = ${keepalive}`] : []),
      '',
    ];
    replaceFile(this.defaultConfigOutput(), lines.join(this.lineEnd));
  }

  /** Sets the tunnel up, taking down what is there of it. Fails unless the computer has its address in the tunnel then. */
  async start(): Promise<void> {
    await this._stop();
    this.prepareConfig();
    await this._start();
    await this._finish();
    for (const end = Date.now() + APPEARS_MS; !this.isConnected(); await pause(200))
      if (Date.now() > end) throw new Error('the tunnel has not come up');
  }

  async stop(): Promise<void> {
    await this._stop();
    await this._finish();
  }

  protected async _finish(): Promise<void> {}
  protected async _stop(): Promise<void> {}
  protected async _start(): Promise<void> {}
}

class WireguardLinux extends Wireguard {
  /** Where a password would have to be typed, nobody is there to do it: it runs apart from any terminal. */
  async #run(command: 'up' | 'down'): Promise<number> {
    const { code, errors } = await this.system.run('wg-quick', [command, this.defaultConfigOutput()], {
      environment: { WG_ENDPOINT_RESOLUTION_RETRIES: '2' },
      alone: true,
      patience: Math.max(this.tunnel.connectTimeout, SHORTEST_CONNECT) * 1000,
    });
    for (const line of errors.split('\n').filter(Boolean)) this.host.log('info', `wg-quick: ${line}`);
    return code;
  }

  protected override async _stop(): Promise<void> {
    const { log } = this.host;
    log('info', `stopping wg with ${this.defaultConfigOutput()}`);
    await this.#run('down').catch((error: unknown) => log('error', 'wg-quick could not be started', error));
  }

  protected override async _start(): Promise<void> {
    this.host.log('info', `starting wg with ${this.defaultConfigOutput()}`);
    const code = await this.#run('up');
    if (code !== 0 && code !== 1) throw new Error(`wg-quick ended with ${code}`);
  }
}

const wait = (seconds: number) => `ping 127.0.0.1 -n ${seconds + 1} > nul`;

/** Collects what has to be done, so that the user is asked for administrator rights only once. */
class WireguardWindows extends Wireguard {
  #lines: string[] = [];

  protected override async _stop(): Promise<void> {
    const isThere = '$answer = [bool](Get-Service -Name $request -ErrorAction SilentlyContinue)';
    if (await powershell<boolean>(this.system, isThere, `WireGuardTunnel$${TUNNEL}`))
      this.#lines.push(`${PROGRAM} /uninstalltunnelservice "${TUNNEL}"`, wait(2));
  }

  protected override async _start(): Promise<void> {
    this.#lines.push(
      `${PROGRAM} /installtunnelservice "${this.defaultConfigOutput()}"`,
      wait(Math.max(this.tunnel.connectTimeout, SHORTEST_CONNECT)),
    );
  }

  protected override async _finish(): Promise<void> {
    if (this.#lines.length === 0) return;
    const { log, userData } = this.host;
    const batch = join(userData, `wg-${TUNNEL}.cmd`);
    replaceFile(batch, ['chcp 65001', ...this.#lines].join(this.lineEnd));
    this.#lines = [];
    log('info', `executing batch file ${batch}`);
    await runElevated(this.host, batch, [], { wait: true }, this.system).catch((error: unknown) =>
      log('error', 'the batch file was not executed', error),
    );
  }
}

/** The computer's own key, and what is done with it. */
function openKey(text: unknown) {
  const secret = Buffer.from(String(text), 'base64');
  const privateKey = createPrivateKey({ key: Buffer.from(secretKeyFile(secret)), format: 'der', type: 'pkcs8' });
  const { x = '' } = createPublicKey(privateKey).export({ format: 'jwk' });
  return {
    secretKey: secret.toString('base64'),
    publicKey: Buffer.from(x, 'base64url').toString('base64'),
    /** Seals a text whose letters fit into a byte each. */
    seal(message: string, recipient: unknown): Uint8Array {
      if (typeof recipient !== 'string') throw new Error('it is not known who the message is for');
      const jwk = { kty: 'OKP', crv: 'X25519', x: Buffer.from(recipient, 'base64').toString('base64url') };
      const common = diffieHellman({ privateKey, publicKey: createPublicKey({ key: jwk, format: 'jwk' }) });
      return boxCipher(common).encrypt(Buffer.from(message, 'latin1'));
    },
  };
}

/** Gives the computer its key, and lets the login page reach practices from outside with it. */
export function initVpn(host: Host, system = computer): void {
  const { shell, config, log } = host;
  log('info', 'configure remote connectivity support');
  if (config.get('secretKey') === undefined) {
    config.set('secretKey', randomBytes(32).toString('base64'));
    log('info', 'new key pair generated');
  }
  let key: ReturnType<typeof openKey> | undefined;
  try {
    key = openKey(config.get('secretKey'));
    shell.shared.set('publicKey', key.publicKey);
  } catch {
    // What is wrong with it would name it. It is never replaced: practices know the computer by it.
    log('error', 'the stored secret key can not be used: no practice is reached from outside');
  }

  shell.handleSync(
    'ui-encrypt-for',
    ({ message, pub }) => {
      try {
        if (!key) throw new Error('there is no usable key');
        return key.seal(message, pub || config.get('recipientPublicKey'));
      } catch (error) {
        log('error', 'the message could not be sealed', error);
        return false;
      }
    },
    MAIN,
  );

  /** The tunnel to take down as the program ends: there is only one, whoever has asked for it last. */
  let toStop: Wireguard | undefined;
  let isGuarded = false;
  const guardQuit = () => {
    if (!isGuarded) host.atEnd(async () => toStop?.stop(), system.platform === 'win32' ? CONSENT_MS : undefined);
    isGuarded = true;
  };

  const open = async (given: unknown) => {
    log('info', 'request to start tunnel');
    if (!key) throw new Error('there is no usable key');
    const tunnel = readTunnel(given);
    const controller = Wireguard.create(host, key.secretKey, tunnel, system);
    const isConnected = controller.isConnected();
    if (isConnected && !tunnel.forceReconnect) {
      log('info', 'using the connected tunnel');
      return;
    }
    if (isConnected) log('info', 'requested tunnel already connected, forced reconnect by user');
    log('info', tunnel.keep ? 'we will keep tunnel connected on quit' : 'on quit we will disconnect tunnel');
    toStop = tunnel.keep ? undefined : controller;
    if (toStop) guardQuit();
    await controller.start();
  };
  let last = Promise.resolve();
  shell.handle(
    'ui-vpn-start',
    ({ tunnel }, { window }) => {
      // One after the other: all of them are about the same tunnel.
      last = last
        .then(() => open(tunnel))
        .then(
          () => window.send('vpn-status', { status: true }),
          (error: unknown) => {
            log('error', 'the tunnel was not started', error);
            window.send('vpn-status', { status: FAILED });
          },
        );
      return last;
    },
    MAIN,
  );
}
