import { join } from 'node:path';
import type { HostCalls } from 'shared/host';
import type { Host } from '#host';
import { readJsonFile, writeJsonFile } from '#json-file';
import { protectionByKeyFile } from '#protection';
import type { Caller } from '#shell/types';

const fileIn = (folder: string) => join(folder, 'print-config.json');

/** What pages have stored, by key. */
export const readLocalSettings = (folder: string, warn: (text: string) => void) =>
  readJsonFile(fileIn(folder), (keptAs) => warn(`print-config can't be read, kept as ${keptAs}`));

/**
 * The settings file "print-config", which pages read and write by key, and the protection of logins that the login page
 * remembers in it. Pages of a data server may keep settings, but only the host's own pages may read protected texts:
 * the remembered login of one server is nothing for another.
 */
export function registerLocalSettings({ shell, userData, log }: Pick<Host, 'shell' | 'userData' | 'log'>): void {
  const warn = (text: string) => log('warn', text);
  const file = fileIn(userData);
  const protection = protectionByKeyFile(join(userData, 'protection.key'));

  /** Without a value the answer is the stored one; null deletes it. */
  shell.handleSync('local-setting', ({ key, value }) => {
    const settings = readLocalSettings(userData, warn);
    if (value === undefined) return Object.hasOwn(settings, key) ? settings[key] : undefined;
    const { [key]: _old, ...others } = settings;
    writeJsonFile(file, value === null ? others : { ...others, [key]: value });
    return undefined;
  });

  const ownOrigin = new URL(shell.pageUrl('')).origin;
  const forOwnPages = <K extends 'protect' | 'unprotect'>(channel: K, answer: (text: string) => ReturnType<HostCalls[K]>) =>
    shell.handleSync(channel, (text, caller: Caller) => {
      if (caller.origin !== ownOrigin) throw new Error(`${channel} is not offered to ${caller.origin}`);
      return answer(text);
    });
  forOwnPages('protect', protection.protect);
  forOwnPages('unprotect', protection.unprotect);
}
