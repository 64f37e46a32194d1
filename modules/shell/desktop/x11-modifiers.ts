import { readFile } from 'node:fs/promises';
import { connect } from 'node:net';
import { join } from 'node:path';
import type { System } from '#shell/desktop/system';

const COOKIE = 'MIT-MAGIC-COOKIE-1';
const SHIFT = 1;
const CONTROL = 4;

const padded = (text: Buffer) => Buffer.concat([text, Buffer.alloc(-text.length & 3)]);

/** The secret that opens a display, from the file in which the desktop's session leaves it. */
async function readCookie(file: string, display: string): Promise<Buffer> {
  const data = await readFile(file).catch(() => Buffer.alloc(0));
  let at = 0;
  const next = () => {
    const length = data.readUInt16BE(at);
    at += 2 + length;
    return data.subarray(at - length, at);
  };
  while (at < data.length) {
    at += 2; // family of the address
    const [, number, name, secret] = [next(), next().toString(), next().toString(), next()];
    if (name === COOKIE && (number === display || number === '')) return secret;
  }
  return Buffer.alloc(0);
}

/**
 * Which modifier keys are held down right now. A panel doesn't say it with a click in a tray menu, but the display knows.
 * Where it can't be asked, none count as held.
 */
export async function pressedModifiers({
  DISPLAY = '',
  XAUTHORITY,
  HOME = '',
}: System['environment']): Promise<{ shift: boolean; ctrl: boolean }> {
  const [, display] = /^(?:unix)?:(\d+)/.exec(DISPLAY) ?? [];
  if (!display) return { shift: false, ctrl: false };
  const cookie = await readCookie(XAUTHORITY ?? join(HOME, '.Xauthority'), display);
  const socket = connect(`/tmp/.X11-unix/X${display}`);
  socket.setTimeout(500, () => socket.destroy());
  try {
    const name = Buffer.from(cookie.length > 0 ? COOKIE : '');
    const greeting = Buffer.alloc(12);
    greeting.write('l'); // little-endian, version 11
    greeting.writeUInt16LE(11, 2);
    greeting.writeUInt16LE(name.length, 6);
    greeting.writeUInt16LE(cookie.length, 8);
    socket.write(Buffer.concat([greeting, padded(name), padded(cookie)]));

    let data = Buffer.alloc(0);
    let answerAt: number | undefined;
    for await (const chunk of socket) {
      data = Buffer.concat([data, chunk as Buffer]);
      if (answerAt === undefined) {
        if (data.length < 8 || data.length < 8 + 4 * data.readUInt16LE(6)) continue;
        if (data[0] !== 1) break; // refused
        answerAt = 8 + 4 * data.readUInt16LE(6);
        const vendorLength = (data.readUInt16LE(24) + 3) & ~3;
        const rootWindow = data.readUInt32LE(40 + vendorLength + 8 * data.readUInt8(29));
        const queryPointer = Buffer.from([38, 0, 2, 0, 0, 0, 0, 0]);
        queryPointer.writeUInt32LE(rootWindow, 4);
        socket.write(queryPointer);
      }
      if (data.length < answerAt + 32) continue;
      const held = data.readUInt16LE(answerAt + 24);
      return { shift: (held & SHIFT) !== 0, ctrl: (held & CONTROL) !== 0 };
    }
  } catch {
    // no such display
  } finally {
    socket.destroy();
  }
  return { shift: false, ctrl: false };
}
