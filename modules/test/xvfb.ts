import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';

export interface Display {
  /** For the DISPLAY of programs that show themselves there. */
  readonly name: string;
  /** Runs a program against the display and answers what it prints: `xdotool`, `wmctrl` and the like. */
  run(program: string, ...args: string[]): Promise<string>;
  close(): Promise<void>;
}

async function end(child: ChildProcess): Promise<void> {
  if (child.exitCode !== null || child.signalCode !== null) return;
  const exited = once(child, 'exit');
  child.kill('SIGTERM');
  await exited;
}

/**
 * Runs programs one after the other, and answers what each prints. A small shell starts them: for a process as large as
 * that of the tests to start one takes longer than most of them run.
 */
function startShell(env: NodeJS.ProcessEnv) {
  const shell = spawn('sh', { stdio: ['pipe', 'pipe', 'pipe'], env });
  const waiting: { readonly command: string; readonly done: (output: string) => void; readonly failed: (error: Error) => void }[] = [];
  let output = '';
  let errors = '';
  shell.stderr.setEncoding('utf8').on('data', (text) => {
    errors += text;
  });
  shell.stdout.setEncoding('utf8').on('data', (text) => {
    output += text;
    // Behind what a program prints stands its exit code, between two characters that none of them prints.
    for (let parts = output.split('\0'); parts.length > 2; parts = output.split('\0')) {
      const [printed = '', code, ...rest] = parts;
      output = rest.join('\0');
      const asked = waiting.shift();
      if (code === '0') asked?.done(printed);
      else asked?.failed(new Error(`${asked.command} ended with ${code}: ${errors}`));
      errors = '';
    }
  });
  shell.stdin.on('error', () => {}); // it has ended
  shell.on('exit', () => {
    for (const { command, failed } of waiting.splice(0)) failed(new Error(`the display was closed before the end of ${command}`));
  });
  const run = (...words: string[]) =>
    new Promise<string>((done, failed) => {
      const command = words.map((word) => `'${word.replaceAll("'", "'\\''")}'`).join(' ');
      if (shell.exitCode !== null || shell.signalCode !== null) return failed(new Error(`no display any longer for ${command}`));
      waiting.push({ command, done, failed });
      shell.stdin.write(`${command} </dev/null; printf '\\0%s\\0' $?\n`);
    });
  return { run, shell };
}

/** For windows whose size doesn't matter: there is less to draw. */
export const SMALL = { width: 800, height: 600 };

/** A screen of its own with a window manager, which no other test shares. */
export async function startXvfb({ width = 1600, height = 1000 } = {}): Promise<Display> {
  // The server chooses a free number itself and writes it to the fourth stream once it is ready.
  const screen = ['-screen', '0', `${width}x${height}x24`, '-nolisten', 'tcp', '-noreset'];
  // On a busy machine a key that is only pressed may stay down for a second, and must not repeat itself.
  const keyboard = ['-ardelay', '5000'];
  const server = spawn('Xvfb', ['-displayfd', '3', ...screen, ...keyboard], { stdio: ['ignore', 'ignore', 'ignore', 'pipe'] });
  const written = server.stdio[3];
  if (!written) throw new Error('Xvfb has no stream for its number');
  const [number] = await Promise.race([
    once(written, 'data'),
    once(server, 'exit').then(() => {
      throw new Error('Xvfb ended at once');
    }),
  ]);
  const name = `:${String(number).trim()}`;
  const env = { ...process.env, DISPLAY: name };
  const { run, shell } = startShell(env);

  const manager = spawn('openbox', ['--sm-disable'], { stdio: 'ignore', env });
  // The window manager says on the root window that it has taken over.
  for (let tries = 0; ; tries++) {
    const known = await run('xprop', '-root', '_NET_SUPPORTING_WM_CHECK').catch(() => '');
    if (known.includes('window id')) break;
    if (tries === 600) throw new Error('openbox did not take over the display');
    await new Promise((resolve) => setTimeout(resolve, 50));
  }
  return {
    name,
    run,
    async close() {
      await end(shell);
      await end(manager);
      await end(server);
    },
  };
}
