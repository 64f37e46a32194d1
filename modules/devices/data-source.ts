import { existsSync } from 'node:fs';
import { formatDate, toDate } from 'shared/dates';
import type { DeviceFormField, DeviceListEntry, DeviceParam, DeviceRequestData, DeviceScope, MeasuredSection } from 'shared/devices';
import { isRecord } from 'shared/is-record';
import { atPath } from '#config';
import { type Computer, findFile } from '#devices/computer';
import type { Measurements } from '#devices/measurements';
import type { Host } from '#host';
import type { Log } from '#log';

/** One use of a source, for the patient and entry that were open. */
export interface DeviceRun {
  readonly source: DataSource;
  readonly data: DeviceRequestData;
  readonly host: Host;
  readonly measurements: Measurements;
}

/** What a device needs beyond a program with arguments. It is loaded when its source is used first. */
export interface Driver {
  run(run: DeviceRun): unknown;
  /** The sections of a result that the device's program has left as a file. */
  read?(content: Buffer, surroundings: { readonly log: Log; readonly computer: Computer }): readonly MeasuredSection[];
}

type Gui = readonly DeviceFormField[] | (() => readonly DeviceFormField[]);

/** A value with which programs are started: without what people write between its digits. */
function cleaned(path: string, value: unknown): unknown {
  if (path === 'p.rc') return String(value).replace(/[*/ ]/g, '');
  if (path !== 'p.telephone') return value;
  const number = String(value)
    .replace(/[*/\- ]/g, '')
    .replace('+', '00');
  return number.startsWith('00') ? number : `00421${number.replace(/^0/, '')}`;
}

function formatted(value: unknown, format: string | undefined): string {
  if (!format) return String(value);
  if (format.toLowerCase() === 'ltrimzeros') return String(value).replace(/^0+/, '');
  const date = toDate(value);
  if (!date) throw new Error(`no date for the pattern ${format}`);
  return formatDate(date, format);
}

/** Puts the patient's data where a text names them, as "{p.rc}" or "{p.birthDate,YYYY}". */
export function substitute(text: string, data: DeviceRequestData, encode = (value: string) => value): string {
  return text.replace(/\{([^}]*)\}/g, (_, inner: string) => {
    const [path = '', format] = inner.split(',');
    const value = atPath(data, path) ?? null;
    if (value === null) throw new MissingData(inner, text);
    return encode(formatted(cleaned(path, value), format));
  });
}

export class MissingData extends Error {
  readonly what: string;

  constructor(what: string, text: string) {
    super(`no enough data to substitute '${what}' in '${text}'`);
    this.what = what;
  }
}

/** A medical device, another source of data, or what a print window can do with its PDF. */
export class DataSource {
  id = '';
  binPath: string | false | undefined;
  urlStr: string | undefined;
  readonly params: DeviceParam[] = [];
  load: (() => Promise<Driver>) | undefined;
  _gui: Gui | undefined;
  _when: readonly DeviceScope[] | undefined;
  _available = true;

  readonly computer: Computer;
  readonly title: string;
  readonly description: string | false;
  /** What its driver has to know, such as the code of the device. */
  readonly data: Readonly<Record<string, string>>;

  constructor(computer: Computer, title: string, description: string | false = false, data: Readonly<Record<string, string>> = {}) {
    this.computer = computer;
    this.title = title;
    this.description = description;
    this.data = data;
  }

  /** A source that the practice describes itself. It can only start a program or open an address. */
  static from(computer: Computer, entry: Readonly<Record<string, unknown>>): DataSource {
    const { title, description, which, whichGlob, bin, url, gui, when, params } = entry;
    const source = new DataSource(computer, String(title), description ? String(description) : false);
    if (which) source.which(String(which));
    if (whichGlob) source.whichGlob(String(whichGlob));
    if (bin) source.bin([bin].flat().map(String));
    if (url) source.url(String(url));
    if (Array.isArray(gui)) source.gui(gui.filter(isRecord) as unknown as DeviceFormField[]);
    if (Array.isArray(when)) source.when(when as DeviceScope[]);
    for (const param of Array.isArray(params) ? params : []) {
      if (Array.isArray(param)) source.param(String(param[0]), Boolean(param[1]));
      else source.param(String(param));
    }
    return source;
  }

  onlyIf(allow: unknown): this {
    this._available &&= Boolean(allow);
    return this;
  }
  windows(): this {
    return this.onlyIf(this.computer.platform === 'win32');
  }
  mac(): this {
    return this.onlyIf(this.computer.platform === 'darwin');
  }
  #program(find: () => string | false): this {
    if (!this._available) return this;
    this.binPath = find();
    return this.onlyIf(this.binPath);
  }
  which(name: string): this {
    return this.#program(() => this.computer.which(name));
  }
  whichGlob(pattern: string): this {
    return this.#program(() => findFile(this.computer.path(pattern)));
  }
  /** The first of the paths that exists, also where Windows keeps programs of its own width. */
  bin(paths: string | readonly string[]): this {
    const places = [paths].flat().flatMap((path) => [path, path.replace('Program Files (x86)', 'Program Files')]);
    return this.#program(() => places.map((path) => this.computer.path(path)).find((path) => existsSync(path)) ?? false);
  }
  url(address: string): this {
    this.urlStr = address;
    return this;
  }
  param(text: string, substitute = false): this {
    this.params.push([text, substitute]);
    return this;
  }
  driver(load: () => Promise<Driver>): this {
    this.load = load;
    return this;
  }
  gui(fields: Gui): this {
    this._gui = fields;
    return this;
  }
  when(scopes: readonly DeviceScope[]): this {
    this._when = scopes;
    return this;
  }

  isAvailable(development = false): boolean {
    return development || this._available;
  }

  buildArgs(data: DeviceRequestData): string[] {
    return this.params.map(([text, isFilled]) => (isFilled ? substitute(text, data) : text));
  }

  /** The address with the patient's data in it, which can't change where it leads. */
  buildUrl(data: DeviceRequestData): string {
    const address = this.urlStr ?? '';
    return substitute(address, data, /^\{[^}]*\}$/.test(address) ? undefined : encodeURIComponent);
  }

  toEntry(): DeviceListEntry {
    const { id, title, description, params, _gui, _when } = this;
    const gui = typeof _gui === 'function' ? _gui() : _gui;
    return { id, title, description, params, ...(gui && { gui }), ...(_when && { when: _when }) };
  }
}
