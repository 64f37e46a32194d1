import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { basename, join } from 'node:path';
import type { PluginChange, PluginFile } from 'shared/host';
import type { Host } from '#host';
import type { Log } from '#log';

const POLL_MS = 20_000;
const LOCK = '.lock';

/** The live port files by their names, in the order of the folder. */
type Snapshot = ReadonlyMap<string, Pick<PluginFile, 'ctime' | 'size'>>;

const codeOf = (error: unknown) => (error as NodeJS.ErrnoException).code ?? '';

/**
 * Follows the port files of plug-ins that run beside the program. Each has a lock file with the plug-in's process id, written
 * before it and kept for as long as the plug-in runs: what has none that holds is left over, and deleted.
 */
export class FileWatcher {
  readonly #folder: string;
  readonly #onChange: (change: PluginChange) => void;
  readonly #log: Log;
  #snapshot: Snapshot = new Map();
  #timer: NodeJS.Timeout | undefined;

  constructor(folder: string, onChange: (change: PluginChange) => void, log: Log) {
    this.#folder = folder;
    this.#onChange = onChange;
    this.#log = log;
  }

  start(): void {
    if (this.#timer) {
      this.#log('warn', 'File watcher is already running');
      return;
    }
    try {
      mkdirSync(this.#folder, { recursive: true });
    } catch (error) {
      this.#log('error', 'no folder for plug-ins', error);
      return;
    }
    this.#snapshot = this.scanDirectory();
    this.#log('info', `Initial scan found ${this.#snapshot.size} file(s)`);
    this.#timer = setInterval(() => this.poll(), POLL_MS).unref();
  }

  stop(): void {
    clearInterval(this.#timer);
    this.#timer = undefined;
  }

  poll(): void {
    const snapshot = this.scanDirectory();
    const changes = this.compareSnapshots(this.#snapshot, snapshot);
    if (changes.length > 0) this.#log('info', `File watcher detected ${changes.length} change(s)`);
    for (const change of changes) this.#onChange(change);
    this.#snapshot = snapshot;
  }

  /** Deletes what ended plug-ins have left, and answers what is live. */
  scanDirectory(): Snapshot {
    const found = new Map<string, Pick<PluginFile, 'ctime' | 'size'>>();
    if (!existsSync(this.#folder)) {
      this.#log('warn', `the folder of the plug-ins is gone: ${this.#folder}`);
      return found;
    }
    try {
      for (const name of readdirSync(this.#folder)) {
        if (name.endsWith(LOCK)) continue;
        try {
          const file = join(this.#folder, name);
          const status = statSync(file);
          if (!status.isFile()) continue;
          if (this.isFileLocked(file)) found.set(name, { ctime: status.ctimeMs, size: status.size });
          else for (const left of [file, file + LOCK]) rmSync(left, { force: true });
        } catch (error) {
          this.#log('error', `the port file ${name} can't be looked at or deleted`, error);
        }
      }
    } catch (error) {
      this.#log('error', "the plug-ins' folder can't be read", error);
    }
    return found;
  }

  /** Whether the plug-in of a port file still runs. */
  isFileLocked(filePath: string): boolean {
    const lock = filePath + LOCK;
    let text: string;
    try {
      text = readFileSync(lock, 'utf8').trim();
    } catch (error) {
      if (['EBUSY', 'EPERM', 'EACCES'].includes(codeOf(error))) return true; // the plug-in holds it
      if (codeOf(error) !== 'ENOENT') this.#log('warn', `the lock file ${lock} can't be read`, error);
      return false;
    }
    const id = Number.parseInt(text, 10);
    if (!(id > 0)) {
      this.#log('warn', `Invalid PID in lock file ${lock}: ${text}`);
      return false;
    }
    try {
      process.kill(id, 0); // only asks
      return true;
    } catch (error) {
      if (codeOf(error) === 'EPERM') return true; // it runs for another user
      this.#log('info', `the plug-in of ${basename(filePath)} has ended (${id})`);
      return false;
    }
  }

  /** Text, or in base64 what isn't any. */
  readFileContent(fileName: string): string | null {
    try {
      const bytes = readFileSync(join(this.#folder, fileName));
      try {
        return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes);
      } catch {
        return bytes.toString('base64');
      }
    } catch (error) {
      this.#log('error', `the port file ${fileName} can't be read`, error);
      return null;
    }
  }

  compareSnapshots(oldSnapshot: Snapshot, newSnapshot: Snapshot): PluginChange[] {
    const written = [...newSnapshot].filter(([fileName, { ctime }]) => oldSnapshot.get(fileName)?.ctime !== ctime);
    const gone = [...oldSnapshot].filter(([fileName]) => !newSnapshot.has(fileName));
    return [
      ...written.map(([fileName, status]) => ({ action: 'added' as const, fileName, content: this.readFileContent(fileName), ...status })),
      ...gone.map(([fileName, status]) => ({ action: 'removed' as const, fileName, content: null, ...status })),
    ];
  }

  getAllFiles(): PluginFile[] {
    return [...this.#snapshot].map(([fileName, status]) => ({ fileName, content: this.readFileContent(fileName), ...status }));
  }
}

let watcher: FileWatcher | undefined;

/** Tells the page of the main window which plug-ins come and go, and any page that asks which there are. */
export async function init({ shell, log, userData, mainWindow, atEnd }: Host): Promise<void> {
  shell.handle('file-watcher-get-all', (_, { window }) => {
    const files = watcher?.getAllFiles() ?? [];
    log('info', `File watcher: sending ${files.length} file(s) to UI`);
    window.send('e2ui', { type: 'file-watcher-all', payload: { files } });
  });
  const { window } = await mainWindow;
  const tell = (change: PluginChange) => {
    log('info', `File watcher change: ${change.action} ${change.fileName}`);
    if (!window.closed) window.send('e2ui', { type: 'file-watcher-change', payload: change });
  };
  watcher = new FileWatcher(join(userData, 'plugins'), tell, log);
  watcher.start();
  atEnd(async () => cleanup());
}

export function cleanup(): void {
  watcher?.stop();
  watcher = undefined;
}
