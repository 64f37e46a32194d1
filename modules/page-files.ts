import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { cleanFileName } from '#documents';
import { getTempFn } from '#get-temp-fn';
import type { Host } from '#host';
import { showPdfInViewer } from '#pdf-output';

const MAIN = ['main'];

/** Where a file goes below the folder: subfolders are allowed, a way out of it isn't. */
function placeIn(folder: string, name: string): string {
  const parts = name.split(/[\\/]/).filter((part) => part && part !== '.');
  if (parts.length === 0 || parts.includes('..')) throw new Error(`no name of a file: ${name}`);
  return join(folder, ...parts.map((part) => cleanFileName(part)));
}

/** Files that the page hands over: the user keeps them in a folder of his choice, or looks at them. */
export function registerPageFiles(host: Pick<Host, 'shell' | 'desktop' | 'config' | 'log' | 'userData' | 'pdfProgram'>): void {
  const { shell, desktop, log, userData } = host;
  /** The answer names the chosen folder and the files that are not there. Without a folder it is null. */
  shell.handle(
    'ui-save-files',
    async ({ files, defaultPath }, { window }) => {
      const chosen = await desktop.dialogs.open({
        title: 'Zvoľte cieľový adresár',
        what: 'folder',
        ...(defaultPath && { startIn: defaultPath }),
      });
      const folder = chosen?.[0];
      const failed: string[] = [];
      for (const { fn, content } of folder ? files : []) {
        try {
          if (content === undefined) throw new Error('it has no content');
          const place = placeIn(folder as string, fn);
          await mkdir(dirname(place), { recursive: true });
          await writeFile(place, content);
        } catch (error) {
          log('error', 'a file of the page was not saved', error);
          failed.push(fn);
        }
      }
      window.send('ui-save-files:re', folder ? { folder, failed } : null);
    },
    MAIN,
  );

  shell.handle(
    'ui-view-pdf',
    async ({ pdf, options }) => {
      const file = getTempFn();
      await writeFile(file, Buffer.from(pdf, options?.base64 ? 'base64' : 'utf8'), { mode: 0o600 });
      await showPdfInViewer(host, file);
    },
    MAIN,
  );

  const logs = {
    ui: 'logs/main.log',
    renderer: 'logs/renderer.log',
    ezdravie: 'VeskEZdravie/log.txt',
    ezdravieStats: 'VeskEZdravie/stats.csv',
  };
  /** These log files and no others, for the support. One that isn't there is missing in the answer. */
  shell.handle(
    'ui-read-logs',
    async (_, { window }) => {
      const read = Object.entries(logs).map(async ([name, file]) => [
        name,
        await readFile(join(userData, file), 'utf8').catch(() => undefined),
      ]);
      window.send('ui-read-logs:re', Object.fromEntries(await Promise.all(read)));
    },
    MAIN,
  );
}
