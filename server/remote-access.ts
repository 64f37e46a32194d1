import { createPrivateKey, createPublicKey, diffieHellman } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { FastifyInstance } from 'fastify';
import { boxCipher, secretKeyFile } from 'shared/nacl-box';
import { innerOf, recordOf } from '#http';
import type { Log } from '#log';

/** Beside the records, for whoever tries it out: the service's secret key, and by its number how each installation is reached. */
const REMOTE_ACCESS = 'remote-access.json';
/** How far the clock of a computer may be off. */
const TOLERANCE_MS = 5 * 60_000;

/** The time that a computer has sealed with its key. */
function openTime(secretKey: unknown, publicKey: unknown, box: unknown): number {
  const key = Buffer.from(secretKeyFile(Buffer.from(String(secretKey), 'base64')));
  const x = Buffer.from(String(publicKey), 'base64').toString('base64url');
  const common = diffieHellman({
    privateKey: createPrivateKey({ key, format: 'der', type: 'pkcs8' }),
    publicKey: createPublicKey({ key: { kty: 'OKP', crv: 'X25519', x }, format: 'jwk' }),
  });
  const bytes = Uint8Array.from(Object.values(innerOf(box)) as number[]);
  return Number(Buffer.from(boxCipher(common).decrypt(bytes)).toString());
}

/** Tells computers that prove their key how a practice is reached from outside, as the maker's exchange service does. */
export function serveRemoteAccess(app: FastifyInstance, { data, log }: { readonly data: string; readonly log: Log }): void {
  const file = join(data, REMOTE_ACCESS);
  app.post('/kb/exchange/rc', async (request) => {
    const { instid, pub, ts } = recordOf(request.body);
    const { secretKey, installations } = existsSync(file) ? innerOf(JSON.parse(readFileSync(file, 'utf8'))) : {};
    const known = new Map(Object.entries(innerOf(installations))).get(String(instid));
    if (!known) return { error: `Inštalácia ${instid} nie je známa.` };
    try {
      if (Math.abs(openTime(secretKey, pub, ts) - Date.now()) < TOLERANCE_MS) return known;
    } catch (error) {
      log.error('a request for remote access is not sealed as it should be', error);
    }
    return { error: 'Počítač sa nepodarilo overiť. Skontrolujte jeho dátum a čas.' };
  });
}
