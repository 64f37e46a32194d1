import { createCipheriv, createDecipheriv, createHash, randomBytes } from 'node:crypto';
import { createReadStream, createWriteStream } from 'node:fs';
import { lstat, mkdir, open, readdir, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { PassThrough, type Readable, type Writable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { createGzip, createUnzip } from 'node:zlib';
import { getTempFn } from '#get-temp-fn';
import { extractTar, TAR_END, tarHeader, tarPadding } from '#support/tar';

// An archive is a compressed tar. With a password it is encrypted: 16 bytes of the vector, then AES-256-CBC. Whoever opens
// such archives relies on this form.

const CIPHER = 'aes-256-cbc';
const VECTOR_LENGTH = 16;

const keyOf = (password: string) => createHash('sha256').update(password).digest();

const encryptWith = (password: string | undefined) =>
  async function* (plain: AsyncIterable<Buffer>) {
    if (!password) return yield* plain;
    const vector = randomBytes(VECTOR_LENGTH);
    const cipher = createCipheriv(CIPHER, keyOf(password), vector);
    yield vector;
    for await (const chunk of plain) yield cipher.update(chunk);
    yield cipher.final();
  };

interface Encryption {
  /** A path or what is read. */
  readonly file: string | Readable;
  /** Without one the archive is compressed only. */
  readonly password?: string | undefined;
}

/** Compresses a file and encrypts it. Answers when the target has all of it; without a target the result is there to be read. */
export function encrypt(source: Encryption & { readonly writeStream: Writable }): Promise<void>;
export function encrypt(source: Encryption): Readable;
export function encrypt({ file, password, writeStream }: Encryption & { readonly writeStream?: Writable }): Promise<void> | Readable {
  const source = typeof file === 'string' ? createReadStream(file) : file;
  const result = new PassThrough();
  const written = pipeline(source, createGzip(), encryptWith(password), writeStream ?? result);
  if (writeStream) return written;
  written.catch(() => {}); // whoever reads hears of it
  return result;
}

interface Decryption {
  readonly file: string;
  readonly password: string;
}

/** The way back. Fails with a wrong password, and with a file that is damaged or not complete. */
export async function decrypt({ file, password, writeStream }: Decryption & { readonly writeStream: Writable }): Promise<void> {
  const handle = await open(file);
  const vector = Buffer.alloc(VECTOR_LENGTH);
  const { bytesRead } = await handle.read(vector, 0, VECTOR_LENGTH, 0).finally(() => handle.close());
  if (bytesRead < VECTOR_LENGTH) throw new Error(`${file} is too short for an archive`);
  const decipher = createDecipheriv(CIPHER, keyOf(password), vector);
  await pipeline(createReadStream(file, { start: VECTOR_LENGTH }), decipher, createUnzip(), writeStream);
}

type Change = (content: AsyncIterable<Buffer>) => AsyncIterable<Buffer | string>;

export interface Adders {
  /** A file as long as it is now. */
  add(name: string, file: string): Promise<void>;
  /** A copy of a file that others go on writing, perhaps changed on the way. What can't be copied is left out; the answer is why. */
  addCopy(name: string, file: string, change?: Change): Promise<unknown>;
  /** A value as JSON text, with tabs unless `beautify` is false. */
  addData(name: string, value: unknown, beautify?: boolean): Promise<void>;
}

interface TarTarget {
  readonly password?: string | undefined;
  readonly writeTarStream: Writable;
}

/** Writes an archive of what `fill` adds, one entry after the other. */
export async function encryptToTar({ password, writeTarStream }: TarTarget, fill: (adders: Adders) => Promise<void>): Promise<void> {
  const tar = new PassThrough();
  let last = Promise.resolve();
  const entry = (name: string, size: number, content: AsyncIterable<Buffer> | Iterable<Buffer>) => {
    const header = tarHeader(name, size);
    async function* blocks() {
      let left = size;
      yield header;
      for await (const chunk of content) {
        left -= chunk.length;
        yield chunk;
      }
      if (left !== 0) throw new Error(`${name} changed its size while it was read`);
      yield tarPadding(size);
    }
    last = last.then(() => pipeline(blocks, tar, { end: false }));
    return last;
  };

  const add: Adders['add'] = async (name, file) => {
    const stat = await lstat(file);
    if (!stat.isFile()) throw new Error(`no file: ${file}`);
    await entry(name, stat.size, stat.size > 0 ? createReadStream(file, { end: stat.size - 1 }) : []);
  };
  const addCopy: Adders['addCopy'] = async (name, file, change = (content) => content) => {
    const copy = getTempFn('');
    try {
      await pipeline(createReadStream(file), change, createWriteStream(copy, { mode: 0o600 }));
      await add(name, copy);
      return undefined;
    } catch (error) {
      return error;
    } finally {
      await rm(dirname(copy), { recursive: true, force: true });
    }
  };
  const addData: Adders['addData'] = (name, value, beautify = true) => {
    const text = Buffer.from(JSON.stringify(value, undefined, beautify ? '\t' : undefined));
    return entry(name, text.length, [text]);
  };

  const filled = fill({ add, addCopy, addData })
    .then(() => last)
    .then(() => pipeline([TAR_END], tar))
    .catch((error) => {
      tar.destroy(error);
      throw error;
    });
  await Promise.all([encrypt({ file: tar, password, writeStream: writeTarStream }), filled]);
}

/** The same for the files of a folder, or for those of them that `entries` names. */
export const encryptFolderToTar = ({
  srcFolder,
  opts,
  ...target
}: TarTarget & { readonly srcFolder: string; readonly opts?: { readonly entries?: readonly string[] } }): Promise<void> =>
  encryptToTar(target, async ({ add }) => {
    const files = (await readdir(srcFolder, { withFileTypes: true })).filter((each) => each.isFile()).map(({ name }) => name);
    for (const name of opts?.entries ?? files) await add(name, join(srcFolder, name));
  });

/** Writes the files of an archive into a folder. */
export async function decryptFromTar({ outDir, ...archive }: Decryption & { readonly outDir: string }): Promise<void> {
  await mkdir(outDir, { recursive: true, mode: 0o700 });
  const tar = new PassThrough();
  await Promise.all([decrypt({ ...archive, writeStream: tar }), extractTar(tar, outDir)]);
}
