import { hsalsa, xsalsa20poly1305 } from '@noble/ciphers/salsa.js';

const KEY_LENGTH = 32;
/** What stands before the 32 bytes of a secret key in the common form for them. */
const SECRET_KEY_HEAD = [0x30, 0x2e, 2, 1, 0, 0x30, 5, 6, 3, 0x2b, 0x65, 0x6e, 4, 0x22, 4, 0x20];
/** "expand 32-byte k" */
const CONSTANTS = Uint32Array.of(0x61707865, 0x3320646e, 0x79622d32, 0x6b206574);

function must32(key: Uint8Array): Uint8Array {
  if (key.length !== KEY_LENGTH) throw new Error(`a key has ${KEY_LENGTH} bytes, not ${key.length}`);
  return key;
}

/** A secret key of Curve25519 as the platform's cryptography takes it. */
export const secretKeyFile = (key: Uint8Array) => Uint8Array.of(...SECRET_KEY_HEAD, ...must32(key));

/**
 * The cipher of the NaCl public-key box, by the secret that a sender's and a recipient's keys have in common. Both ends use
 * the nonce of zeros: none travels with a box.
 */
export function boxCipher(common: Uint8Array) {
  const key = new Uint32Array(8);
  hsalsa(CONSTANTS, new Uint32Array(Uint8Array.from(must32(common)).buffer), new Uint32Array(4), key);
  return xsalsa20poly1305(new Uint8Array(key.buffer), new Uint8Array(24));
}
