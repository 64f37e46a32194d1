import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { buildSync } from 'esbuild';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { takeInstance } from '../single-instance.ts';

const STARTS = 12;
// What a started program does: says what became of it, and what is handed to it.
const SOURCE = `
  import { takeInstance } from '../single-instance.ts';
  const say = (text) => console.log(text);
  const instance = await takeInstance(process.argv[1], { args: process.argv.slice(2), cwd: process.cwd() }, (launch) => say(JSON.stringify(launch)));
  say(instance ? 'first' : 'handed over');
  if (instance) process.stdin.on('data', async () => { await instance.close(); process.exit(); });
`;
// Compiled once: that takes longer than all else that a start does.
const stdin = { contents: SOURCE, resolveDir: import.meta.dirname };
const PROGRAM = buildSync({ stdin, write: false, bundle: true, platform: 'node', format: 'esm' }).outputFiles[0]?.text ?? '';

interface Start {
  readonly process: ChildProcess;
  /** The next line that the program says. */
  next(): Promise<string>;
}

let folder: string;
let starts: Start[];

function start(...args: string[]): Start {
  const child = spawn(process.execPath, ['--input-type=module', '-e', PROGRAM, '--', folder, ...args], {
    stdio: ['pipe', 'pipe', 'inherit'],
  });
  const lines = createInterface(child.stdout)[Symbol.asyncIterator]();
  const started = { process: child, next: async () => (await lines.next()).value as string };
  starts.push(started);
  return started;
}

async function end({ process: child }: Start, signal: NodeJS.Signals) {
  if (child.exitCode !== null || child.signalCode !== null) return;
  const exit = once(child, 'exit');
  child.kill(signal);
  await exit;
}

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'instance-'));
  starts = [];
});
afterEach(async () => {
  await Promise.all(starts.map((started) => end(started, 'SIGKILL')));
  rmSync(folder, { recursive: true });
});

test('of many starts at once one goes on and gets the words and the folder of all others, also after a killed one', async () => {
  for (const round of ['fresh', 'after a kill']) {
    const all = Array.from({ length: STARTS }, (_, index) => start(round, `vesk:${index}`));
    const said = await Promise.all(all.map((started) => started.next()));
    expect(said.filter((line) => line !== 'handed over')).toHaveLength(1);

    const index = said.findIndex((line) => line !== 'handed over');
    const first = all[index] as Start;
    // Launches may be handed to it before it could say that it is the first.
    const lines = [said[index] as string];
    while (lines.length < STARTS) lines.push(await first.next());
    const launches = lines.filter((line) => line !== 'first').map((line) => JSON.parse(line));
    expect(launches.map(({ args }) => args[1]).sort()).toEqual(
      Array.from({ length: STARTS }, (_, other) => `vesk:${other}`)
        .filter((_, other) => other !== index)
        .sort(),
    );
    expect(new Set(launches.map(({ cwd }) => cwd))).toEqual(new Set([process.cwd()]));
    await end(first, 'SIGKILL');
  }
}, 180_000);

test('a start whose words break off harms nobody, and an instance that was given back is free', async () => {
  const first = start();
  expect(await first.next()).toBe('first');
  const broken = connect(join(folder, 'instance.sock'), () => broken.end('{"args":["ves'));
  await once(broken, 'close');
  expect(await start('x').next()).toBe('handed over');

  const exit = once(first.process, 'exit');
  first.process.stdin?.write('\n');
  await exit;
  expect(await start().next()).toBe('first');
}, 180_000);

test('a folder too deep for a socket works too', async () => {
  vi.stubEnv('TMPDIR', folder);
  const deep = join(folder, 'x'.repeat(100));
  const onLaunch = vi.fn();
  const instance = await takeInstance(deep, { args: [], cwd: '/' }, onLaunch);
  const launch = { args: ['ž'], cwd: '/tmp' };
  expect(await takeInstance(deep, launch, onLaunch)).toBeNull();
  expect(onLaunch.mock.calls).toEqual([[launch]]);
  await instance?.close();
  vi.unstubAllEnvs();
});
