import type { Host } from '#host';
import type { ShellWindow } from '#shell/types';

/**
 * Saves what an address answers, asked for in the session of a window, and gives the file's path.
 * The user is told of a failure, then the caller gets it.
 */
export async function download(
  { shell, desktop }: Host,
  window: ShellWindow,
  url: string,
  folder: string,
  fileName: string,
  title = 'Problém sťahovania súboru',
): Promise<string> {
  try {
    return await shell.download(window, url, folder, fileName);
  } catch (error) {
    const reason = error instanceof Error ? error.message : String(error);
    void desktop.dialogs.message({ title, text: `Súbor ${fileName} sa nepodarilo stiahnuť: ${reason}`, buttons: ['Ok'], kind: 'error' });
    throw error;
  }
}
