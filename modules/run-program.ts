import { type ChildProcess, spawn } from 'node:child_process';
import { createInterface } from 'node:readline';
import { Readable } from 'node:stream';
import { setTimeout as pause } from 'node:timers/promises';

export interface RunOptions {
  /** Added to the host's own environment. */
  readonly environment?: Readonly<Record<string, string>>;
  readonly input?: Uint8Array | Readable;
  /** Gets the output while the program runs, line by line. */
  readonly onLine?: (line: string) => void;
  /**
   * The program outlives the host, as a viewer that the user goes on reading. It counts as started (code 0) when it
   * still runs after two seconds; one that fails at once is seen.
   */
  readonly leave?: boolean;
  /** The folder that the program works in. */
  readonly folder?: string;
  /** Milliseconds after which it is ended. */
  readonly patience?: number;
  /** It finds no terminal to ask in, and when its time is over, what it has started ends with it, cleaning up first. */
  readonly alone?: boolean;
}

export interface ProgramEnd {
  readonly code: number;
  readonly output: string;
  readonly errors: string;
}

/** Starts a program by its arguments, never through a shell. Fails only when the program can't be started. */
export type RunProgram = (file: string, args: readonly string[], options?: RunOptions) => Promise<ProgramEnd>;

/** How long a group of programs that is ended may take to clean up. */
const CLEANS_UP_MS = 1_000;

// A dialog or a print command that nobody waits for any more ends with the host.
const waitedFor = new Set<ChildProcess>();
process.on('exit', () => {
  for (const child of waitedFor) child.kill();
});

/** Other programs keep the time zone of the computer. Windows' own would take the name of the host's for Greenwich. */
const { TZ } = process.env;
export const withComputerClock = (environment: NodeJS.ProcessEnv): NodeJS.ProcessEnv => ({ ...environment, TZ });

/** Makes the runner for programs that get this environment; the search path for them is taken from it too. */
export function createRunProgram(environment: NodeJS.ProcessEnv): RunProgram {
  return (file, args, { environment: added, input, onLine, leave = false, folder, patience, alone = false } = {}) =>
    new Promise((resolve, reject) => {
      const child = spawn(file, args, {
        env: { ...withComputerClock(environment), ...added },
        stdio: leave ? 'ignore' : 'pipe',
        detached: leave || alone,
        windowsHide: !leave,
        ...(folder && { cwd: folder }),
        ...(patience && !alone && { timeout: patience, killSignal: 'SIGKILL' }),
      });
      // One that goes on reading ends by itself when there is nothing more to read.
      if (!leave && !(input instanceof Readable)) waitedFor.add(child);
      const output: Buffer[] = [];
      const errors: Buffer[] = [];
      child.stdout?.on('data', (chunk: Buffer) => output.push(chunk));
      child.stderr?.on('data', (chunk: Buffer) => errors.push(chunk));
      // A program may end without reading its input; its exit code tells what came of it.
      child.stdin?.on('error', () => {});
      if (!(input instanceof Readable)) child.stdin?.end(input);
      else if (child.stdin) input.pipe(child.stdin);
      if (onLine && child.stdout) createInterface(child.stdout).on('line', onLine);

      const settle = (code: number) => resolve({ code, output: text(output), errors: text(errors) });
      const started = leave ? setTimeout(settle, 2_000, 0) : undefined;
      const endGroup = async (group: number) => {
        for (const signal of ['SIGTERM', 'SIGKILL'] as const) {
          try {
            process.kill(-group, signal);
          } catch {
            // it has ended, or runs for another user
          }
          await pause(CLEANS_UP_MS);
        }
        settle(-1);
      };
      if (leave) child.unref();
      const tooLong = alone && patience && child.pid ? setTimeout(endGroup, patience, child.pid) : undefined;
      const ended = () => {
        clearTimeout(started);
        clearTimeout(tooLong);
        waitedFor.delete(child);
      };
      child.on('error', (error) => {
        ended();
        reject(error);
      });
      child.on('close', (code) => {
        ended();
        // Ended by a signal: no code of its own, and no success.
        settle(code ?? -1);
      });
    });
}

/** Whether starting a program failed because it isn't installed. */
export const isMissingProgram = (error: unknown): boolean => error instanceof Error && 'code' in error && error.code === 'ENOENT';

const text = (chunks: readonly Buffer[]): string => Buffer.concat(chunks).toString('utf8');
