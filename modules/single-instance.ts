import { createHash } from 'node:crypto';
import { chmodSync, lstatSync, mkdirSync, readlinkSync, rmSync, symlinkSync } from 'node:fs';
import { connect, createServer, type Server } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { StartError } from '#start-error';

/** What a later start hands over to the program that runs already. */
export interface Launch {
  readonly args: readonly string[];
  /** The folder that relative file names among the arguments start from. */
  readonly cwd: string;
  /** The file that the running program shall write its ticket data to. */
  readonly prepareTicket?: string | undefined;
}

/** Held by the one running program. */
export interface Instance {
  /** Lets the next start run by itself. A program that ends without it leaves nothing that would stop the next one. */
  close(): Promise<void>;
}

/** How long a running program may take to answer a later start. */
const PATIENCE = 20_000;

const isWindows = process.platform === 'win32';

/** Where the running program listens. A socket's path may have about a hundred bytes; those of deep folders lie elsewhere. */
function addressFor(folder: string): string {
  const hash = createHash('sha256').update(folder).digest('hex').slice(0, 24);
  if (isWindows) return `\\\\.\\pipe\\vesk-${hash}`;
  const socket = join(folder, 'instance.sock');
  if (Buffer.byteLength(socket) < 100) return socket;
  const short = join(tmpdir(), `vesk-${hash}`);
  mkdirSync(short, { recursive: true, mode: 0o700 });
  if (lstatSync(short).uid !== process.getuid?.()) throw new StartError(`Priečinok ${short} patrí inému používateľovi.`);
  return join(short, 'instance.sock');
}

/** Hands the launch over; answers false when nobody takes it. */
function handOver(address: string, launch: Launch): Promise<boolean> {
  return new Promise((resolve, reject) => {
    let answer = '';
    const socket = connect(address, () => socket.end(JSON.stringify(launch)));
    socket.setTimeout(PATIENCE, () => {
      socket.destroy();
      reject(new StartError('Program už beží, ale neodpovedá.'));
    });
    socket.on('data', (chunk) => {
      answer += chunk;
    });
    // Without an answer the program ended in this very moment.
    socket.on('end', () => resolve(answer === 'ok'));
    socket.on('error', () => resolve(false));
  });
}

function listen(address: string, onLaunch: (launch: Launch) => void): Promise<Server> {
  const server = createServer({ allowHalfOpen: true }, (socket) => {
    let text = '';
    socket.setEncoding('utf8');
    socket.on('data', (chunk) => {
      text += chunk;
    });
    socket.on('error', () => {});
    socket.on('end', () => {
      let launch: Launch;
      try {
        launch = JSON.parse(text);
      } catch {
        socket.destroy(); // the other start was killed in the middle of its words
        return;
      }
      socket.end('ok');
      onLaunch(launch);
    });
  });
  return new Promise((resolve, reject) => {
    server.on('error', reject);
    server.listen(address, () => resolve(server));
  });
}

export function isRunning(process_: number): boolean {
  try {
    process.kill(process_, 0);
    return true;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}

/** A link is made in one step together with what it says: whose lock it is. */
function takeLock(lock: string): boolean {
  try {
    symlinkSync(String(process.pid), lock);
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
  }
  try {
    if (!isRunning(Number(readlinkSync(lock)))) rmSync(lock);
  } catch {
    // released meanwhile
  }
  return false;
}

/**
 * Makes this the one running program of a user-data folder, or hands its launch to the one that runs there and answers
 * null. Of any number of starts at the same moment exactly one goes on.
 */
export async function takeInstance(folder: string, launch: Launch, onLaunch: (launch: Launch) => void): Promise<Instance | null> {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const address = addressFor(folder);
  const lock = join(folder, 'instance.lock');

  for (;;) {
    if (await handOver(address, launch)) return null;
    // The socket of a program that was killed stays; only the holder of the lock may replace it. Windows leaves none.
    if (!isWindows && !takeLock(lock)) {
      await wait(20);
      continue;
    }
    try {
      if (await handOver(address, launch)) return null;
      if (!isWindows) rmSync(address, { force: true });
      const server = await listen(address, onLaunch);
      if (!isWindows) chmodSync(address, 0o600);
      server.unref();
      return { close: () => new Promise((resolve) => server.close(() => resolve())) };
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error;
    } finally {
      if (!isWindows) rmSync(lock, { force: true });
    }
  }
}
