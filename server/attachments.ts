import {
  closeSync,
  existsSync,
  fsyncSync,
  mkdirSync,
  openSync,
  readdirSync,
  realpathSync,
  renameSync,
  rmdirSync,
  rmSync,
  statSync,
} from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { basename, dirname, extname, join, relative, sep } from 'node:path';
import { newId } from 'shared/new-id';
import type { FileRecord } from 'shared/requests/files';
import { told } from '#errors';

interface NewFile {
  readonly name: string;
  readonly content: Buffer;
}

const TYPES: Readonly<Record<string, string>> = {
  bmp: 'image/bmp',
  csv: 'text/csv',
  doc: 'application/msword',
  docx: 'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
  gif: 'image/gif',
  html: 'text/html',
  jpeg: 'image/jpeg',
  jpg: 'image/jpeg',
  mp3: 'audio/mpeg',
  mp4: 'video/mp4',
  odt: 'application/vnd.oasis.opendocument.text',
  ogg: 'audio/ogg',
  pdf: 'application/pdf',
  png: 'image/png',
  rtf: 'application/rtf',
  svg: 'image/svg+xml',
  tif: 'image/tiff',
  tiff: 'image/tiff',
  txt: 'text/plain',
  wav: 'audio/wav',
  webm: 'video/webm',
  webp: 'image/webp',
  xls: 'application/vnd.ms-excel',
  xlsx: 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
  xml: 'application/xml',
  zip: 'application/zip',
};
export const typeOf = (name: string): string => TYPES[extname(name).slice(1).toLowerCase()] ?? 'application/octet-stream';

/** Their folder among the practice's data. */
export const ATTACHMENTS = 'attachments';

const THUMB = 'thumb-';
const TEMPORARY = 'tmp';
const KEPT_DAYS = 7;
/** Where files grow until they are complete. What a killed server leaves there is nobody's. */
export const UNFINISHED = '.unfinished';

/** A name that is one file or folder on every system, and nothing else. */
function cleanName(name: string): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what has to go
  const clean = name.replace(/[\u0000-\u001f<>:"|?*\\/]/g, '_').replace(/(?<![. ])[. ]+$/, '');
  if (!clean || clean.startsWith('..')) throw told(400, 'Súbor s takýmto názvom sa nedá uložiť.');
  if (Buffer.byteLength(clean) > 240) throw told(400, 'Názov súboru je príliš dlhý.');
  return clean;
}

/** The same for a name that users give. Only pictures that stand for others begin as these do: they aren't listed, and go with theirs. */
const givenName = (name: string) => cleanName(name.replace(/^(?:\.+|(?=thumb-))/i, '_'));

/** Puts the names in a folder on disk. Without it a power cut could bring a file back to where it was renamed from. */
function syncFolder(folder: string): void {
  if (process.platform === 'win32') return; // has it on disk already, and opens no folders
  const handle = openSync(folder, 'r');
  try {
    fsyncSync(handle);
  } finally {
    closeSync(handle);
  }
}

/** The practice's files. Names come from pages, and through them from imports: none of them leads out of the folder. */
export class Attachments {
  readonly #root: string;

  constructor(folder: string) {
    mkdirSync(folder, { recursive: true });
    this.#root = realpathSync(folder);
    rmSync(join(this.#root, UNFINISHED), { recursive: true, force: true });
    mkdirSync(join(this.#root, UNFINISHED));
    this.#forgetTemporary();
  }

  #forgetTemporary(): void {
    const folder = join(this.#root, TEMPORARY);
    const oldest = Date.now() - KEPT_DAYS * 24 * 3600 * 1000;
    for (const name of existsSync(folder) ? readdirSync(folder) : [])
      if (statSync(join(folder, name)).mtimeMs < oldest) rmSync(join(folder, name), { recursive: true, force: true });
  }

  #resolve(path: string): string {
    const names = path.split('/').filter(Boolean);
    const isOurs = names[0]?.toLowerCase() === UNFINISHED; // what stands there doesn't outlast the next start
    if (isOurs || names.some((name) => cleanName(name) !== name)) throw told(400, 'Súbor s takýmto názvom na serveri nie je.');
    return join(this.#root, ...names);
  }

  /** The place of what is there already, links followed. */
  file(path: string): string {
    const place = this.#resolve(path);
    const real = existsSync(place) ? realpathSync(place) : '';
    if (!real.startsWith(this.#root + sep)) throw told(404, 'Súbor na serveri už nie je.');
    return real;
  }

  /** Stores a file under its name, or one like it when the name is taken. It is on disk when its record is answered. */
  store(folder: string, { name, content }: NewFile): Promise<FileRecord> {
    return this.#write(folder, givenName(basename(name.replaceAll('\\', '/'))), content);
  }

  /** Stores the picture that stands for a file. */
  storeThumb(folder: string, name: string, { content }: NewFile): Promise<FileRecord> {
    return this.#write(folder, THUMB + name, content);
  }

  async #write(folder: string, clean: string, content: Buffer): Promise<FileRecord> {
    const place = this.#resolve(folder);
    mkdirSync(place, { recursive: true });
    const unfinished = join(this.#root, UNFINISHED, newId());
    try {
      await writeFile(unfinished, content, { flush: true });
    } catch (error) {
      rmSync(unfinished, { force: true });
      throw error;
    }
    const [stem, ending] = [clean.slice(0, clean.length - extname(clean).length), extname(clean)];
    let target = join(place, clean);
    for (let copy = 2; existsSync(target); copy++) target = join(place, `${stem} (${copy})${ending}`);
    renameSync(unfinished, target);
    syncFolder(place);
    return this.#record(target);
  }

  storeTemporary(file: NewFile): Promise<FileRecord> {
    return this.store(`${TEMPORARY}/${newId()}`, file);
  }

  #record(file: string): FileRecord {
    const name = basename(file);
    const address = (path: string) => `md://${relative(this.#root, path).split(sep).join('/')}`;
    const thumb = join(dirname(file), THUMB + name);
    const { size, mtimeMs: modified } = statSync(file);
    return { path: address(file), thumb: existsSync(thumb) ? address(thumb) : null, name, type: typeOf(name), size, modified };
  }

  /** The files of a folder, with those of the folders in it down to the depth. Pictures that stand for others aren't listed. */
  list(folder: string, depth = 1): FileRecord[] {
    const place = this.#resolve(folder);
    if (!existsSync(place)) return [];
    const within = (path: string, left: number): FileRecord[] =>
      readdirSync(path, { withFileTypes: true })
        .filter(({ name }) => !name.startsWith('.') && !name.startsWith(THUMB) && !(path === this.#root && name === TEMPORARY))
        .flatMap((entry) => {
          const inner = join(path, entry.name);
          if (entry.isDirectory()) return left > 1 ? within(inner, left - 1) : [];
          return entry.isFile() ? [this.#record(inner)] : [];
        });
    return within(place, depth);
  }

  /** The names of the folders that lie directly in a folder. */
  folders(folder: string): string[] {
    const place = this.#resolve(folder);
    if (!existsSync(place)) return [];
    const entries = readdirSync(place, { withFileTypes: true });
    return entries.filter((entry) => entry.isDirectory() && !entry.name.startsWith('.')).map(({ name }) => name);
  }

  makeFolder(folder: string, name: string): void {
    const place = join(this.#resolve(folder), givenName(name.trim()));
    if (existsSync(place)) throw told(409, 'Priečinok s týmto názvom už existuje.');
    mkdirSync(place, { recursive: true });
  }

  removeFolder(path: string): void {
    const place = this.file(path);
    if (readdirSync(place).length > 0) throw told(409, 'Priečinok nie je prázdny, preto zostáva.');
    rmdirSync(place);
  }

  isFolder(path: string): boolean {
    return statSync(this.file(path)).isDirectory();
  }

  rename(path: string, name: string): FileRecord {
    const file = this.file(path);
    const target = join(dirname(file), givenName(cleanName(name)));
    if (existsSync(target)) throw told(409, 'Súbor s týmto názvom už existuje.');
    const thumb = join(dirname(file), THUMB + basename(file));
    renameSync(file, target);
    if (existsSync(thumb)) renameSync(thumb, join(dirname(target), THUMB + basename(target)));
    return this.#record(target);
  }

  /** Deletes one file. */
  remove(path: string): void {
    const file = this.file(path);
    if (!statSync(file).isFile()) throw told(400, 'Naraz sa dá zmazať jeden súbor.');
    rmSync(file);
    rmSync(join(dirname(file), THUMB + basename(file)), { force: true });
  }
}
