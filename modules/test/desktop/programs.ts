import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { accessSync, constants } from 'node:fs';
import { delimiter, join } from 'node:path';
import type { ProgramEnd, RunProgram } from '../../run-program.ts';

/** Whether this machine has the programs that a test plays against. */
export const installed = (...names: string[]): boolean =>
  names.every((name) =>
    [...(process.env.PATH ?? '').split(delimiter), '/usr/sbin'].some((folder) => {
      try {
        accessSync(join(folder, name), constants.X_OK);
        return true;
      } catch {
        return false;
      }
    }),
  );

export const stop = async (child: ChildProcess | undefined): Promise<void> => {
  if (!child || child.exitCode !== null || child.signalCode !== null) return;
  const exit = once(child, 'exit');
  child.kill();
  await exit;
};

/** A message bus of the test's own, as a user's desktop has one. */
export async function startBus(folder: string): Promise<{ readonly address: string; readonly server: ChildProcess }> {
  const server = spawn('dbus-daemon', ['--session', '--nofork', '--nopidfile', '--print-address=1', `--address=unix:path=${folder}/bus`], {
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  const address = await once(server.stdout as NodeJS.ReadableStream, 'data');
  return { address: String(address).trim(), server };
}

export interface Call {
  readonly file: string;
  readonly args: readonly string[];
  readonly environment: Readonly<Record<string, string>>;
}

/** Stands in for another system's programs: keeps the calls and answers each with the next end. */
export function fakePrograms(...ends: Partial<ProgramEnd>[]) {
  const calls: Call[] = [];
  const run: RunProgram = async (file, args, { environment = {} } = {}) => {
    calls.push({ file, args, environment });
    return { code: 0, output: '', errors: '', ...ends.shift() };
  };
  return { calls, run };
}
