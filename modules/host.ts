import type { HelloInfo } from 'shared/host';
import type { Certificates } from '#certificates';
import type { Config } from '#config';
import type { DataServer } from '#data-server';
import type { Log } from '#log';
import type { MainWindow } from '#main-window';
import type { Options } from '#options';
import type { Desktop, MenuItem, Shell } from '#shell/types';

/** What every module of the running program is started with. */
export interface Host {
  readonly shell: Shell;
  readonly desktop: Desktop;
  readonly options: Options;
  readonly config: Config;
  readonly log: Log;
  /** Records of the pages. */
  readonly pageLog: Log;
  /** Folder of this user's settings, logs and the modules' own files. */
  readonly userData: string;
  /** Folder of the installed program. */
  readonly applicationFolder: string;
  /** Name and version, as the user sees them. */
  readonly versionInfo: string;
  /** Filled in place by the page that is logged in, emptied in place by a logout. */
  readonly helloInfo: HelloInfo;
  readonly certificates: Certificates;
  /** SumatraPDF's file, where it is installed. */
  readonly pdfProgram: string | undefined;
  /** The data server that this program started. */
  readonly server: DataServer | undefined;
  /** What comes to the tray icon's menu while the program runs; `changed` shows it there. */
  readonly trayItems: { readonly items: MenuItem[]; changed(): void };
  /** The program's one lasting window, once it is open. */
  readonly mainWindow: Promise<MainWindow>;
  /** Ends the program at once. */
  end(): void;
  /** Keeps what a module has to close before the program ends, which waits at most 10 s for it, or `longest` milliseconds. */
  atEnd(close: () => Promise<unknown>, longest?: number): void;
}
