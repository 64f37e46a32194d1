import type { Host } from '#host';
import type { ShellWindow } from '#shell/types';

/** Does what brings a file to its place. The user is told of a failure, then the caller gets it. */
export async function orTellUser<T>({ desktop }: Pick<Host, 'desktop'>, title: string, bring: () => T | Promise<T>): Promise<T> {
  try {
    return await bring();
  } catch (error) {
    const text = error instanceof Error ? error.message : String(error);
    void desktop.dialogs.message({ title, text, buttons: ['Ok'], kind: 'error' });
    throw error;
  }
}

/** Opens a file in the system's program for it. */
export const openFile = (host: Pick<Host, 'desktop'>, file: string): Promise<void> =>
  orTellUser(host, 'Súbor sa nepodarilo otvoriť', () => host.desktop.openPath(file));

/** Saves what an address answers, asked for in the session of a window, and gives the file's path. */
export const download = (
  host: Host,
  window: ShellWindow,
  url: string,
  folder: string,
  fileName: string,
  title = 'Súbor sa nepodarilo stiahnuť',
): Promise<string> => orTellUser(host, title, () => host.shell.download(window, url, folder, fileName));
