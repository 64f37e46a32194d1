import { execFileSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import {
  appendFileSync,
  createWriteStream,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type Adders, decryptFromTar, encrypt, encryptFolderToTar, encryptToTar } from '#support/archive';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'archive-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

const at = (name: string) => join(folder, name);
const write = (name: string, password: string | undefined, fill: (adders: Adders) => Promise<void>) =>
  encryptToTar({ password, writeTarStream: createWriteStream(at(name)) }, fill);
const run = (program: string, ...words: string[]) => execFileSync(program, words, { cwd: folder, maxBuffer: 2 ** 28 });

test('what goes in comes out, byte for byte, and the usual tools open it too', async () => {
  const large = randomBytes(3_000_001);
  writeFileSync(at('large.bin'), large);
  writeFileSync(at('empty.log'), '');
  const fill = async ({ add, addCopy, addData }: Adders) => {
    await add('large.bin', at('large.bin'));
    await add('empty.log', at('empty.log'));
    // A log that grows meanwhile is as long as it was.
    const growing = addCopy('žltý.log', at('log'), async function* (content) {
      for await (const chunk of content) yield chunk;
      appendFileSync(at('log'), 'later\n');
    });
    expect(await growing).toBeUndefined();
    expect(await addCopy('gone.log', at('gone.log'))).toMatchObject({ code: 'ENOENT' });
    await addData('pretty.json', { a: ['ž'] });
    await addData('plain.json', { a: ['ž'] }, false);
  };
  writeFileSync(at('log'), 'line\n'.repeat(50_000));
  await write('one.enc', 'heslo', fill);
  writeFileSync(at('log'), 'line\n'.repeat(50_000));
  await write('plain.tgz', '', fill);

  await decryptFromTar({ file: at('one.enc'), outDir: at('out/deep'), password: 'heslo' });
  mkdirSync(at('tools'));
  run('tar', 'xzf', 'plain.tgz', '-C', 'tools');
  for (const place of ['out/deep', 'tools']) {
    expect(readdirSync(at(place)).sort()).toEqual(['empty.log', 'large.bin', 'plain.json', 'pretty.json', 'žltý.log'].sort());
    expect(readFileSync(at(`${place}/large.bin`)).equals(large)).toBe(true);
    expect(readFileSync(at(`${place}/empty.log`), 'utf8')).toBe('');
    expect(readFileSync(at(`${place}/žltý.log`), 'utf8')).toBe('line\n'.repeat(50_000));
    expect(readFileSync(at(`${place}/pretty.json`), 'utf8')).toBe('{\n\t"a": [\n\t\t"ž"\n\t]\n}');
    expect(readFileSync(at(`${place}/plain.json`), 'utf8')).toBe('{"a":["ž"]}');
  }

  const [sealed, plain] = [readFileSync(at('one.enc')), readFileSync(at('plain.tgz'))];
  expect([plain[0], plain[1]]).toEqual([0x1f, 0x8b]);
  writeFileSync(at('cipher'), sealed.subarray(16));
  const key = run('sh', '-c', 'printf heslo | sha256sum').toString().slice(0, 64);
  const opened = run('openssl', 'enc', '-d', '-aes-256-cbc', '-K', key, '-iv', sealed.toString('hex', 0, 16), '-in', 'cipher');
  expect([opened[0], opened[1]]).toEqual([0x1f, 0x8b]);
});

test('the same content and password never give the same file', async () => {
  writeFileSync(at('a'), 'text');
  const [one, other] = await Promise.all([1, 2].map(() => buffer(encrypt({ file: at('a'), password: 'heslo' }))));
  expect(one?.length).toBe(other?.length);
  expect(one?.subarray(16).equals(other?.subarray(16) as Buffer)).toBe(false);
  await expect(buffer(encrypt({ file: at('missing'), password: 'heslo' }))).rejects.toThrow(/ENOENT/);
});

test('a folder is archived, or what is named of it; no link leads out of it', async () => {
  mkdirSync(at('from/inner'), { recursive: true });
  for (const name of ['a', 'b']) writeFileSync(at(`from/${name}`), name);
  symlinkSync('/etc/hostname', at('from/link'));
  const into = (file: string) => ({ srcFolder: at('from'), password: 'x', writeTarStream: createWriteStream(at(file)) });
  const names = async (file: string) => {
    await decryptFromTar({ file: at(file), outDir: at(`${file}-out`), password: 'x' });
    return readdirSync(at(`${file}-out`));
  };
  await encryptFolderToTar(into('all'));
  expect(await names('all')).toEqual(['a', 'b']);
  await encryptFolderToTar({ ...into('some'), opts: { entries: ['b'] } });
  expect(await names('some')).toEqual(['b']);
  await expect(encryptFolderToTar({ ...into('link-only'), opts: { entries: ['link'] } })).rejects.toThrow(/no file/);
});

test('what went wrong on the way ends both writing and reading with an error', async () => {
  writeFileSync(at('a'), randomBytes(100_000));
  const fill = ({ add }: Adders) => add('a', at('a'));
  await expect(write('no/such/folder', 'x', fill)).rejects.toThrow(/ENOENT/);
  await expect(write('b', 'x', ({ add }) => add('a', at('missing')))).rejects.toThrow(/ENOENT/);

  await write('good', 'x', fill);
  const good = readFileSync(at('good'));
  writeFileSync(at('short'), good.subarray(0, 10));
  writeFileSync(at('cut'), good.subarray(0, 50_000));
  writeFileSync(
    at('damaged'),
    good.map((byte, index) => (index === 60_000 ? byte ^ 1 : byte)),
  );
  const read = (file: string, password = 'x') => decryptFromTar({ file: at(file), outDir: at('out'), password });
  await expect(read('good', 'y')).rejects.toThrow();
  for (const file of ['missing', 'short', 'cut', 'damaged']) await expect(read(file), file).rejects.toThrow();
});

test('a received archive writes nothing outside its folder', async () => {
  mkdirSync(at('evil'));
  writeFileSync(at('outside'), 'evil');
  symlinkSync('/etc', at('evil/link'));
  run('tar', 'cPf', 'up.tar', '--format=ustar', `../${basename(folder)}/outside`);
  run('tar', 'cPf', 'absolute.tar', '--format=ustar', at('outside'));
  run('tar', 'cf', 'link.tar', '--format=ustar', '-C', 'evil', 'link');
  rmSync(at('outside'));
  for (const name of ['up', 'absolute', 'link']) {
    await encrypt({ file: at(`${name}.tar`), password: 'x', writeStream: createWriteStream(at(name)) });
    await expect(decryptFromTar({ file: at(name), outDir: at('out'), password: 'x' }), name).rejects.toThrow(/more than plain files/);
  }
  expect(readdirSync(at('out'))).toEqual([]);
  expect(readdirSync(folder)).not.toContain('outside');
});
