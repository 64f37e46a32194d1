import { readFile, stat } from 'node:fs/promises';
import { basename, extname } from 'node:path';
import type { CellObject } from '@e965/xlsx';
import { decodeText } from 'shared/decode-text';
import type { GridSheet, SheetCell, SheetGrid } from 'shared/grid';
import { isRecord } from 'shared/is-record';
import type { Log } from '#log';

/** Who asks: whose a sheet is says the file beside the spreadsheet. */
export interface AccessList {
  readonly username: string;
  readonly roles: readonly string[];
}

/** What that file says of a sheet. */
type SheetDefinition = Readonly<Record<string, unknown>> & {
  readonly label?: string;
  readonly printId?: string;
  readonly rowCount?: number;
};

/** Rows that hold something, their cells by column. */
type Cells = readonly (readonly (SheetCell | undefined)[])[];

interface Workbook {
  readonly file: string;
  readonly changed: string;
  readonly names: readonly string[];
  readonly cellsOf: (name: string) => Cells;
}

function isAllowed({ permission }: SheetDefinition, access: AccessList | undefined): boolean {
  if (permission === undefined || !access) return true;
  if (!isRecord(permission)) return false;
  const own = [access.username, ...access.roles.map((role) => `#${role}`)];
  return own.some((key) => Object.hasOwn(permission, key) && Boolean(permission[key]));
}

const withValues = (rows: Cells): Cells => rows.filter((row) => row.some((cell) => cell !== undefined && cell !== ''));

/** Texts stay as they are written: a birth number that begins with a zero is no number. */
async function readText(file: string): Promise<Pick<Workbook, 'names' | 'cellsOf'>> {
  const text = decodeText(await readFile(file));
  const { default: Papa } = await import('papaparse');
  const rows = withValues(Papa.parse<string[]>(text, { skipEmptyLines: 'greedy' }).data);
  return { names: [basename(file, extname(file))], cellsOf: () => rows };
}

async function readWorkbook(file: string, log: Log): Promise<Pick<Workbook, 'names' | 'cellsOf'>> {
  const { read, SSF } = await import('@e965/xlsx');
  const { SheetNames, Sheets, Workbook: book } = read(await readFile(file), { cellNF: true, cellHTML: false, dense: true });
  const options = { date1904: book?.WBProps?.date1904 ?? false };
  const readCell = ({ t: type, v: value, w: text, f: formula, z: format }: CellObject): SheetCell | undefined => {
    if (value === undefined) return formula === undefined ? undefined : '';
    if (type === 'e') return text ?? '';
    if (typeof value === 'number' && SSF.is_date(String(format ?? ''))) {
      const { y, m, d, H, M, S } = SSF.parse_date_code(value, options);
      return new Date(y, m - 1, d, H, M, S).toISOString();
    }
    if (typeof value !== 'object') return value;
    log('warn', 'Unknown cell value');
    return undefined;
  };
  const cellsOf = (name: string) =>
    withValues(Array.from(Sheets[name]?.['!data'] ?? [], (row) => Array.from(row ?? [], (cell) => cell && readCell(cell))));
  return { names: SheetNames, cellsOf };
}

/** Several columns may have one name: the later ones are numbered. */
function columnsOf(header: Cells[number]): readonly (string | undefined)[] {
  const seen = new Map<string, number>();
  return Array.from(header, (cell) => {
    if (cell === undefined || cell === '') return undefined;
    const name = String(cell);
    const count = (seen.get(name) ?? 0) + 1;
    seen.set(name, count);
    return count === 1 ? name : `${name} (${count})`;
  });
}

/** Makes tables of spreadsheets, and keeps the last one read. A file beside it may say which of its sheets are for whom. */
export class SheetToGrid {
  #cached: Workbook | undefined;
  readonly #log: Log;

  constructor(log: Log) {
    this.#log = log;
  }

  async #load(file: string): Promise<Workbook> {
    const found = await stat(file).catch(() => undefined);
    if (!found) throw new Error(`File does not exist: '${file}'`);
    const changed = found.mtime.toISOString();
    if (this.#cached?.file === file && this.#cached.changed === changed) return this.#cached;
    const isText = file.endsWith('.csv');
    if (!isText && !file.endsWith('.xlsx')) throw new Error(`File is not a spreadsheet: '${file}'`);
    const workbook = { file, changed, ...(isText ? await readText(file) : await readWorkbook(file, this.#log)) };
    this.#cached = workbook;
    return workbook;
  }

  async #definitionsOf(file: string): Promise<Readonly<Record<string, SheetDefinition>> | undefined> {
    const text = await readFile(`${file}.def`, 'utf8').catch(() => undefined);
    return text === undefined ? undefined : JSON.parse(text);
  }

  /** Nothing when the file can't be read. The first sheet is meant when none is named. */
  async convert(file: string, sheet?: string | number, access?: AccessList): Promise<SheetGrid | undefined> {
    let workbook: Workbook;
    try {
      workbook = await this.#load(file);
    } catch (error) {
      this.#log('error', 'a spreadsheet was not read', error);
      return undefined;
    }
    const { names, cellsOf } = workbook;
    const definitions = await this.#definitionsOf(file);
    const sheets = this.#list(workbook, definitions, access);
    const named = typeof sheet === 'number' ? names[sheet - 1] : sheet;
    const isText = file.endsWith('.csv');
    // Who names none gets the first that is his.
    const first = names.find((name) => !definitions?.[name] || isAllowed(definitions[name], access)) ?? names[0];
    const currentSheet = (isText ? names[0] : (named ?? first)) ?? '';
    if (!names.includes(currentSheet)) throw new Error(`Sheet does not exist: '${currentSheet}'`);
    const def = definitions?.[currentSheet];
    if (def && !isAllowed(def, access)) throw new Error('Permission denied');
    const [header = [], ...rows] = cellsOf(currentSheet);
    const columns = columnsOf(header);
    const data = rows.map((row) =>
      Object.fromEntries(columns.flatMap((name, index) => (name === undefined || row[index] === undefined ? [] : [[name, row[index]]]))),
    );
    const schema = columns.flatMap((name) => (name === undefined ? [] : { name }));
    return { ...(def && { def }), currentSheet, data: { data, schema }, sheets };
  }

  async getSheets(file: string, access?: AccessList): Promise<readonly GridSheet[]> {
    const workbook = await this.#load(file).catch(() => undefined);
    return workbook ? this.#list(workbook, await this.#definitionsOf(file), access) : [];
  }

  #list(
    { file: filepath, changed: ts, names, cellsOf }: Workbook,
    definitions: Readonly<Record<string, SheetDefinition>> | undefined,
    access: AccessList | undefined,
  ): readonly GridSheet[] {
    if (!definitions) return names.map((id) => ({ id, label: id, rowCount: Math.max(cellsOf(id).length - 1, 0), filepath, ts }));
    return Object.entries(definitions).flatMap(([id, def]) => {
      const { label = id, printId, rowCount } = def;
      return isAllowed(def, access)
        ? { id, label, filepath, ts, def, ...(printId !== undefined && { printId }), ...(rowCount !== undefined && { rowCount }) }
        : [];
    });
  }
}
