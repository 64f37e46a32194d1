/*
 * Puts the program's icon into the tray and keeps its menu up to date. `openTray` gathers what
 * stays the same while the program runs, then `showMenu` builds the whole list from the config,
 * the server's state and `trayItems`, and hands it to the tray. A shown menu doesn't change by
 * itself: whatever alters a label, a mark or the set of items has to call `showMenu` afterwards,
 * which is why the helpers get it as a callback.
 */
import { join } from 'node:path';
import { openAbout } from '#about';
import { type DataServer, openBackup } from '#data-server';
import type { Host } from '#host';
import { type MainWindow, resizeToConfig, type SavedWindow, savedWindow } from '#main-window';
import { getIcon } from '#platforms';
import type { MenuItem } from '#shell/types';
import { supportMenu } from '#support';

/** The part of the tray icon's menu that sets the size of the main window. */
function windowSizeItems(host: Host, { window }: MainWindow, hasLargeScreen: boolean, onSaved: () => void): MenuItem[] {
  const { config } = host;
  // Leaves the maximized, minimized or full-screen state before giving the size; the position
  // isn't passed and so isn't asked to change.
  const size = (width: number, height: number) => async () => {
    await window.setState('normal');
    await window.setBounds({ width, height });
  };
  const save = async () => {
    // Splits the state from the position and size, as the config keeps it as three flags; for a
    // normal window all three are false.
    const { state, ...bounds } = await window.bounds();
    config.set('win-size', {
      ...bounds,
      isMinimized: state === 'minimized',
      isMaximized: state === 'maximized',
      isFullScreen: state === 'fullscreen',
    } satisfies SavedWindow);
    // The first save makes "Ako uložené" possible, and it appears only in a menu built anew.
    onSaved();
  };
  return [
    ...(savedWindow(host) ? [{ label: 'Ako uložené', click: () => resizeToConfig(window, host) }] : []),
    { label: 'Uložiť', click: save },
    { label: 'Minimum (1280x600)', click: size(1280, 600) },
    { label: 'Maximum', click: () => window.setState('maximized') },
    ...(hasLargeScreen ? [{ label: '1920x1026', click: size(1920, 1026) }] : []),
  ];
}

/** The two items of the data server that this program started. */
function serverItems(host: Host, server: DataServer): MenuItem[] {
  const { desktop } = host;
  const showFiles = async () => {
    if (server.logFile) return desktop.reveal(server.logFile);
    await desktop.dialogs.message({
      title: 'Lokalita dátových súborov',
      text: 'Štart servera je vo fáze, keď ešte nepozná lokalitu dátových súborov. Skúste neskôr.',
      buttons: ['Ok'],
    });
  };
  return [
    { label: 'Zálohovanie servera...', click: () => openBackup(host, server) },
    { label: 'Lokalita dátových súborov', click: showFiles },
  ];
}

/** Where PDFs are shown: in a window of the program, or in another program. */
function pdfViewerItems({ config, pdfProgram }: Host, onChosen: () => void): MenuItem[] {
  const viewers = {
    default: 'Interný',
    system: 'Systémový PDF prehliadač',
    ...(pdfProgram && { sumatra: 'SumatraPDF' }),
  };
  const set = config.get<string>('pdfviewer') ?? '';
  // A stored viewer that isn't on offer counts as the default: "sumatra" without `pdfProgram`
  // marks "Interný". The config keeps its value until the user chooses.
  const chosen = Object.hasOwn(viewers, set) ? set : 'default';
  return Object.entries(viewers).map(([viewer, label]) => ({
    type: 'radio',
    label,
    checked: viewer === chosen,
    click: () => {
      // Has to come before the callback, because the new menu takes its mark from the config.
      config.set('pdfviewer', viewer);
      onChosen();
    },
  }));
}

/** The support asks for it: from now on Ctrl+F12 shows the browser's tools for the page of the window in use. */
function offerDeveloperTools({ shell, options, log }: Host): void {
  if (options['devtools.enable']) return; // every page has the keys
  shell.handle('developer-tools', (_, { window }) => window.toggleDevTools());
  // The script may run more than once in the same page, and `??=` lets only the first run add the
  // listener. `addEventListener` returns undefined, so `?? true` supplies the value that is
  // remembered.
  const listen = `globalThis.developerKeys ??= addEventListener('keydown', ({ key, ctrlKey, metaKey }) => {
    if (key === 'F12' && (ctrlKey || metaKey)) globalThis.host?.send('developer-tools');
  }) ?? true`;
  for (const window of shell.windows()) {
    // Runs at once for the page already there and again at "ready", since a newly loaded page has
    // lost the listener. Windows opened later aren't covered.
    const add = () => window.evaluate(listen).catch((error: unknown) => log('debug', 'no keys for developers', error));
    window.on('ready', add);
    void add();
  }
}

/** Shows the tray icon with its menu, where the desktop has a place for it and the user wants it. */
export async function openTray(host: Host): Promise<void> {
  const { shell, desktop, options, log, server, applicationFolder, trayItems, end } = host;
  if (options['systray.disable']) return;
  const mainWindow = await host.mainWindow;
  const { window } = mainWindow;
  const screens = await shell.displays();
  // One screen has to exceed both measures: 1920x1080 doesn't, 2560x1440 does. This is decided
  // once, as the tray opens.
  const hasLargeScreen = screens.some(({ workArea: { width, height } }) => width > 1920 && height > 1026);
  const tray = await desktop.tray({
    title: 'VESK ambulančný IS',
    icon: join(applicationFolder, getIcon('vesk')),
    onActivate: () => window.focus(),
  });
  if (!tray) return;
  host.atEnd(tray.close);

  // The system is asked only where the option offers the item; if the answer fails, the item
  // starts without its mark.
  let atLogin =
    options['autolaunch.menu'] &&
    (await desktop.launchesAtLogin().catch((error: unknown) => {
      log('error', 'launch at login could not be read', error);
      return false;
    }));
  const toggleAtLogin = async () => {
    atLogin = !atLogin;
    showMenu();
    await desktop.setLaunchAtLogin(atLogin);
  };
  const resetScreen: MenuItem['click'] = ({ shift, ctrl }) => {
    if (shift || ctrl) {
      log('warn', 'user asked to force QUIT');
      return end();
    }
    log('warn', `user asked for screen reset: ${window.url}`);
    return window.reload();
  };
  // Keeps the handler and the "ready" listeners from being added twice; a further click with a key
  // held does nothing.
  let hasTools = false;
  const about: MenuItem['click'] = ({ shift, ctrl }) => {
    if (!shift && !ctrl) return openAbout(host);
    if (!hasTools) offerDeveloperTools(host);
    hasTools = true;
  };
  const showMenu = () => {
    const items: MenuItem[] = [
      ...(options['autolaunch.menu']
        ? [{ type: 'checkbox', label: 'Zapni pri štarte', checked: atLogin, click: toggleAtLogin } as const]
        : []),
      { type: 'submenu', label: 'Veľkosť okna', submenu: windowSizeItems(host, mainWindow, hasLargeScreen, showMenu) },
      { type: 'submenu', label: 'PDF prehliadač', submenu: pdfViewerItems(host, showMenu) },
      { label: 'Reset obrazovky!', click: resetScreen },
      ...(server?.running ? serverItems(host, server) : []),
      { label: 'O aplikácii VeskUI', click: about },
      { label: 'Ukončiť', accelerator: 'Command+Q', click: mainWindow.quit },
      ...trayItems.items,
    ];
    // Index 2 lies behind the window sizes when the login item is there, and behind the PDF
    // viewers when it isn't. The support's list comes in the opposite order to the one shown.
    items.splice(2, 0, ...supportMenu(host).reverse());
    tray.setMenu(items);
  };
  // Others add to `trayItems.items` and then call this to have the menu drawn with them.
  trayItems.changed = showMenu;
  showMenu();
}
