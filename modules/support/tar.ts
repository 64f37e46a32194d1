import { createWriteStream } from 'node:fs';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';

// The POSIX form "ustar", regular files alone: whatever opens archives opens it.

const BLOCK = 512;
const LARGEST = 8 ** 11 - 1;
const REGULAR = '0';

/** A name that leads to no other folder, on any system. */
const isPlainName = (name: string) => /^(?!\.{1,2}$)[^\\/:\0]+$/.test(name);

/** Stands before the bytes of a file. */
export function tarHeader(name: string, size: number): Buffer {
  if (!isPlainName(name) || Buffer.byteLength(name) > 100 || size > LARGEST)
    throw new Error(`no entry of an archive: ${name} (${size} bytes)`);
  const header = Buffer.alloc(BLOCK);
  const octal = (value: number, at: number, digits: number) => header.write(value.toString(8).padStart(digits, '0'), at);
  header.write(name);
  octal(0o600, 100, 7);
  octal(0, 108, 7); // owner
  octal(0, 116, 7);
  octal(size, 124, 11);
  octal(Math.floor(Date.now() / 1000), 136, 11);
  header.write(REGULAR, 156);
  header.write('ustar\x0000', 257);
  header.fill(' ', 148, 156); // its own sum counts as blanks
  octal(
    header.reduce((sum, byte) => sum + byte, 0),
    148,
    6,
  );
  header[154] = 0;
  return header;
}

/** What fills the last block of a file. */
export const tarPadding = (size: number): Buffer => Buffer.alloc(-size & (BLOCK - 1));

export const TAR_END = Buffer.alloc(2 * BLOCK);

/** Writes the files of an archive into a folder. Anything but a file with a plain name ends it: it could lead outside. */
export async function extractTar(tar: AsyncIterable<Buffer>, folder: string): Promise<void> {
  const chunks = tar[Symbol.asyncIterator]();
  let rest: Buffer = Buffer.alloc(0);
  async function* take(size: number) {
    for (let left = size; left > 0; ) {
      if (rest.length === 0) {
        const { done, value } = await chunks.next();
        if (done) throw new Error('the archive is cut short');
        rest = value;
      }
      const part = rest.subarray(0, left);
      rest = rest.subarray(part.length);
      left -= part.length;
      yield part;
    }
  }
  for (;;) {
    const header = await buffer(take(BLOCK));
    if (header.every((byte) => byte === 0)) break;
    const text = (from: number, to: number) => header.toString('utf8', from, to).replace(/\0.*/s, '');
    const [name, size, type] = [text(0, 100), Number.parseInt(text(124, 136), 8), text(156, 157) || REGULAR];
    if (text(257, 262) !== 'ustar' || !(size >= 0)) throw new Error('this is no archive');
    if (type !== REGULAR || text(345, 500) || !isPlainName(name)) throw new Error(`the archive holds more than plain files: ${name}`);
    await pipeline(take(size), createWriteStream(join(folder, name), { mode: 0o600 }));
    await buffer(take(tarPadding(size).length));
  }
  while (!(await chunks.next()).done); // only its end tells whether all of it was right
}
