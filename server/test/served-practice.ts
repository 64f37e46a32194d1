import { fork } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import type { Readable } from 'node:stream';
import { afterAll, onTestFinished } from 'vitest';
import { copyPractice } from './begun-practice.ts';
import { exitOf, newFolder, type RunningServer, serverAt, toSources, withLogins } from './server-process.ts';

/** What the process of the practices answers. */
interface Answer {
  readonly port?: number;
  readonly error?: string;
}

function startProcess() {
  const child = fork(join(import.meta.dirname, 'practices-process.mjs'), { execArgv: [], stdio: ['ignore', 'ignore', 'pipe', 'ipc'] });
  let errors = '';
  child.stderr?.on('data', (chunk) => (errors += chunk));
  const waiting = new Map<number, (answer: Answer) => void>();
  child.on('message', ({ id, ...answer }: Answer & { readonly id: number }) => waiting.get(id)?.(answer));
  const ended = Promise.all([exitOf(child), once(child.stderr as Readable, 'close')]).then(
    (): Answer => ({ error: `The process of the practices has ended.\n${errors}` }),
  );
  return {
    async ask(task: 'open' | 'close', id: number, options?: object): Promise<Answer> {
      const answered = new Promise<Answer>((done) => waiting.set(id, done));
      if (child.connected) child.send({ task, id, ...options });
      const answer = await Promise.race([answered, ended]);
      if (answer.error) throw new Error(toSources(answer.error));
      return answer;
    },
    async end() {
      if (child.connected) child.disconnect();
      const { error } = await ended;
      if (child.exitCode !== 0) throw new Error(toSources(error ?? ''));
    },
  };
}

let running: ReturnType<typeof startProcess> | undefined;
let practices = 0;
afterAll(() => running?.end());

/**
 * Serves a practice until the end of the test. One process does that for all tests of a file, so this server can't be killed, stopped or
 * heard: who wants that calls `startServer`. An error that nobody has caught ends the process and fails the test.
 */
export async function servePractice(data = newFolder(), { empty = true } = {}): Promise<RunningServer> {
  running ??= startProcess();
  const { ask } = running;
  const id = ++practices;
  onTestFinished(async () => {
    try {
      await ask('close', id);
    } catch (error) {
      running = undefined;
      throw error;
    }
  });
  const logins = await copyPractice(data, { empty });
  const { port = 0 } = await ask('open', id, { data, empty, port: 0, network: false, fromUi: false });
  return withLogins(serverAt(port), logins);
}

/** The same with the patients and code lists of the demo practice. */
export const serveDemo = (data?: string): Promise<RunningServer> => servePractice(data, { empty: false });
