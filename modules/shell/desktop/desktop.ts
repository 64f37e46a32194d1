import { dirname, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { createRunProgram } from '#run-program';
import { createDialogs } from '#shell/desktop/dialogs';
import { windowsFolder } from '#shell/desktop/powershell';
import { createPrinters } from '#shell/desktop/printers';
import { call, connectSessionBus, disconnect } from '#shell/desktop/session-bus';
import { createStartup, type Program } from '#shell/desktop/startup';
import { mustRun, type System } from '#shell/desktop/system';
import { createTray } from '#shell/desktop/tray';
import type { Desktop } from '#shell/types';

export interface DesktopOptions extends Partial<System>, Program {
  /** SumatraPDF's file, where it is installed: Windows prints documents with it. */
  readonly pdfProgram?: string;
}

const EXTERNAL = ['http:', 'https:', 'mailto:', 'tel:'];

/** An address that another program may get: of a known kind, and without a character that ends or splits an argument. */
function externalAddress(url: string, scheme?: string): string {
  const address = URL.canParse(url) ? new URL(url) : undefined;
  if (!address || ![...EXTERNAL, `${scheme?.toLowerCase()}:`].includes(address.protocol))
    throw new Error(`not an address of the web, mail or telephone: ${url}`);
  return address.href.replace(/[^!#-~]/gu, encodeURIComponent);
}

type Openers = Pick<Desktop, 'openExternal' | 'openPath' | 'reveal'>;

function createOpeners(system: System): Openers {
  const { platform, environment } = system;
  const start = async (file: string, ...args: string[]) => {
    await mustRun(system, file, args, { leave: true });
  };

  if (platform === 'win32') {
    const folder = windowsFolder(system);
    // The exit code of the file manager says nothing.
    const explorer = async (...args: string[]) => {
      await system.run(`${folder}\\explorer.exe`, args, { leave: true });
    };
    return {
      openExternal: async (url, scheme) =>
        start(`${folder}\\System32\\rundll32.exe`, 'url.dll,FileProtocolHandler', externalAddress(url, scheme)),
      openPath: (path) => explorer(path),
      reveal: (path) => explorer('/select,', path),
    };
  }

  const opener = platform === 'darwin' ? '/usr/bin/open' : 'xdg-open';
  const openPath = (path: string) => start(opener, resolve(path));
  return {
    openExternal: async (url, scheme) => start(opener, externalAddress(url, scheme)),
    openPath,
    async reveal(path) {
      if (platform === 'darwin') return start(opener, '-R', resolve(path));
      const bus = await connectSessionBus(environment);
      const shown =
        bus &&
        (await call(bus, {
          destination: 'org.freedesktop.FileManager1',
          path: '/org/freedesktop/FileManager1',
          member: 'ShowItems',
          signature: 'ass',
          body: [[pathToFileURL(resolve(path)).href], ''],
        }));
      if (bus) disconnect(bus);
      // A file manager that can't point at a file at least shows its folder.
      if (!shown) await openPath(dirname(path));
    },
  };
}

/** The facilities of the user's desktop; by default of this computer's. */
export function createDesktop(options: DesktopOptions): Desktop {
  const { platform = process.platform, environment = process.env, run = createRunProgram(environment) } = options;
  const system: System = { platform, environment, run };
  return {
    dialogs: createDialogs(system),
    printers: createPrinters(system, options.pdfProgram),
    tray: (tray) => createTray(system, tray),
    ...createOpeners(system),
    ...createStartup(system, options),
  };
}
