import { createWriteStream } from 'node:fs';
import { readdir, rm, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { withoutPatients } from 'shared/without-secrets';
import { getTempFn } from '#get-temp-fn';
import type { Host } from '#host';
import type { Shell, ShellWindow } from '#shell/types';
import { encryptToTar } from '#support/archive';

const PAGE_PATIENCE_MS = 4_000;
const LONGEST_WORD = 2 ** 16;
const MEBIBYTE = 2 ** 20;

/** Log files name patients' folders and the addresses that pages ask. */
export async function* withoutPersons(log: AsyncIterable<Buffer>): AsyncGenerator<string> {
  const decoder = new TextDecoder();
  let rest = '';
  for await (const chunk of log) {
    rest += decoder.decode(chunk, { stream: true });
    const cut = rest.lastIndexOf('\n') + 1 || (rest.length > LONGEST_WORD ? rest.length : 0);
    if (cut > 0) yield withoutPatients(rest.slice(0, cut));
    rest = rest.slice(cut);
  }
  yield withoutPatients(rest + decoder.decode());
}

type Surroundings = Pick<Host, 'shell' | 'config' | 'log' | 'userData' | 'server'>;

/** What the page in the main window says about its state. */
async function askPage(shell: Shell, main: ShellWindow): Promise<object> {
  let stop = () => {};
  const answer = new Promise<object>((resolve) => {
    stop = shell.handle('ui-log-for-ticket', resolve, ['main']);
  });
  main.send('e2ui', { type: 'give-log-for-ticket' });
  try {
    return await Promise.race([answer, pause(PAGE_PATIENCE_MS, { error: 'ui-log-for-ticket timeout' }, { ref: false })]);
  } finally {
    stop();
  }
}

/** Log files of every part of the system on this computer, by their names in the archive. */
async function logFiles({ userData, server, log }: Surroundings): Promise<[name: string, file: string][]> {
  const beside = dirname(userData);
  const { env, platform } = process;
  const shared =
    env.VESK_PATH_ROOT ?? join(env.programdata ?? (platform === 'darwin' ? join(homedir(), 'Library/Preferences') : '/var/lib'), 'vesk');
  const folder = join(shared, 'log');
  const names = await readdir(folder, { withFileTypes: true }).catch(() => {
    log('info', `not found: ${folder}`);
    return [];
  });
  return [
    ['host-ui-log.txt', join(userData, 'logs/main.log')],
    ['host-md-log.txt', server?.logFile ?? join(beside, 'VeskMD/logs/main.log')],
    ['host-vesk-plugin-ui-log.txt', join(beside, 'vesk-plugin-ui/logs/main.log')],
    ['renderer-log.txt', join(userData, 'logs/renderer.log')],
    ['ezdravie-log.txt', join(userData, 'VeskEZdravie/log.txt')],
    ['ezdravie-stats.txt', join(userData, 'VeskEZdravie/stats.csv')],
    // Names with a digit or a blank are copies and older files.
    ...names
      .filter((each) => each.isFile() && /^[^\d\s]*\.log$/.test(each.name))
      .map(({ name }): [string, string] => [name, join(folder, name)]),
  ];
}

interface Collection {
  /** True for the password that is set, false for an archive that anybody can open. */
  readonly password: string | boolean;
  readonly target?: string;
  /** The page waits for the program itself and can't answer. */
  readonly pageWaits?: boolean;
}

/** Writes an archive of what the support needs to know about this computer. Answers its path, or false when there is none. */
export async function collectLogs(host: Surroundings, { password, target, pageWaits }: Collection): Promise<string | false> {
  const { shell, config, log } = host;
  let file: string | undefined;
  try {
    const secret = password === true ? config.get('archivePassword') : password;
    if (!secret && password !== false) throw new Error('no password is set for archives (archivePassword)');
    file = target ?? join(dirname(getTempFn()), 'logs.enc');
    const main = pageWaits ? undefined : shell.window('main');
    const state = main && (await askPage(shell, main));
    const writeTarStream = createWriteStream(file, { mode: 0o600 });
    log('info', `encrypting logs to: ${file}`);
    await encryptToTar({ password: secret ? String(secret) : undefined, writeTarStream }, async ({ addCopy, addData }) => {
      if (state) await addData('_internals.json', { ...state, _curTime: new Date().toISOString() });
      for (const [name, path] of await logFiles(host)) {
        const { size } = await stat(path).catch(() => ({ size: undefined }));
        log('info', size === undefined ? `not found: ${path}` : `${path}: ${Math.ceil(size / MEBIBYTE)} MiB`);
        const problem = size !== undefined && (await addCopy(name, path, withoutPersons));
        if (problem) log('warn', `${path} is not in the archive:`, problem);
      }
    });
    return file;
  } catch (error) {
    log('error', 'collectLogs', error);
    if (file) await rm(file, { force: true }).catch(() => {}); // the disk may be full
    return false;
  }
}
