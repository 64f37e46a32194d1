import { type ChildProcess, execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { promisify } from 'node:util';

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
  const run = async (program: string, ...args: string[]) => (await promisify(execFile)(program, args, { env })).stdout;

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
      await end(manager);
      await end(server);
    },
  };
}
