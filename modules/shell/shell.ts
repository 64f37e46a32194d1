/*
 * Runs a browser that shows the host's windows, and answers one object to open, find and end them.
 * The page server starts first, because its port goes into the browser's arguments. To open a
 * window, the browser is asked for a page with an address of its own; the attach event finds that
 * address again and hands the target to the waiting window. The map of windows outlives the
 * browser: when it ends by itself or its profile is cleared, a new one starts and the same window
 * objects get new targets. The set of allowed origins is shared by the parts, the permissions and
 * the scripts in the pages.
 */
import { randomBytes } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { bridgeScript, SYNC_PATH } from '#shell/bridge';
import { type Browser, freeProfile, startBrowser } from '#shell/browser';
import { watchCertificates } from '#shell/certificates';
import { createDownloads, downloadFolder } from '#shell/downloads';
import { createMessages } from '#shell/messages';
import { BLANK_PAGE, mimeType, PAGES_ORIGIN, servePages } from '#shell/page-server';
import { createParts, PARTS_PATH } from '#shell/parts';
import { ShellError } from '#shell/shell-error';
import type { Display, Shell, ShellOptions, ShellWindow, WindowTemplate } from '#shell/types';
import { BrowserWindow, type Target, type WindowServices } from '#shell/window';
import { findBrowser } from './find-browser.mjs';

/**
 * Promise callbacks that are already due run before setImmediate does, so whoever awaited
 * something hears of it first.
 */
const nextTurn = () => new Promise<void>((resolve) => setImmediate(resolve));

/** How long the browser may take to open a window. */
const WINDOW_PATIENCE_MS = 30_000;
/** A browser that ends again so soon after its last end isn't started a third time. */
const CRASH_LOOP_MS = 30_000;

/** What own pages may do without asking the user. */
const PERMISSIONS = ['camera', 'clipboard-read', 'clipboard-write', 'microphone', 'notifications', 'window-management'];

/** Reads the displays, in a page that may know them. */
const DISPLAYS = `getScreenDetails().then(({ screens }) => screens.map((screen) => ({
  primary: screen.isPrimary,
  bounds: { x: screen.left, y: screen.top, width: screen.width, height: screen.height },
  workArea: { x: screen.availLeft, y: screen.availTop, width: screen.availWidth, height: screen.availHeight },
})))`;

/**
 * Plain http addresses that pages with host access came from. The browser learns only at its start that they are to count
 * as secure, which camera and clipboard need.
 */
function openSecureOrigins(folder: string) {
  const file = join(folder, 'secure-origins.json');
  const read = (): string[] => {
    try {
      return JSON.parse(readFileSync(file, 'utf8'));
    } catch {
      // A file that can't be parsed counts as none, too.
      return []; // none so far
    }
  };
  return {
    read,
    // Writes only plain http origins that aren't in the file yet. As start alone reads the file,
    // an origin added now takes effect with the next browser.
    add(origin: string) {
      const known = read();
      if (origin.startsWith('http:') && !known.includes(origin)) writeFileSync(file, JSON.stringify([...known, origin]));
    },
  };
}

/** Starts the browser and answers once windows can be opened. */
export async function createShell(options: ShellOptions): Promise<Shell> {
  const { log, folder, headless = false } = options;
  const { DISPLAY, WAYLAND_DISPLAY } = process.env;
  // One of the two variables is enough, and a headless browser needs neither.
  if (process.platform === 'linux' && !headless && !DISPLAY && !WAYLAND_DISPLAY)
    throw new ShellError('no-display', 'neither DISPLAY nor WAYLAND_DISPLAY names a display');
  const file = options.browser ?? findBrowser();
  if (!file) throw new ShellError('no-browser', 'no Chromium, Chrome or Edge was found');

  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const profile = freeProfile(folder);
  const secureOrigins = openSecureOrigins(folder);
  const windows = new Map<string, BrowserWindow>();
  const messages = createMessages(windows, log);
  // Changed in place, so isAllowed answers by the present state without a restart.
  const origins = new Set([PAGES_ORIGIN]);
  const isAllowed = (origin: string) => origins.has(origin);
  const parts = createParts(isAllowed);
  const pages = await servePages(options.pages, parts);
  const receiver = `vesk${randomBytes(16).toString('hex')}`;
  const downloads = createDownloads(
    `${profile}-downloads`,
    (frameId) => [...windows.values()].find((window) => window.shows(frameId)),
    mimeType,
  );

  // --- the browser

  let browser: Browser;
  /** Windows that the browser was asked for, by the address that they show first. */
  const awaited = new Map<string, (target: Target) => void>();
  // Shared by first addresses and the names of popups, so no number is given out twice while the
  // shell lives.
  let count = 0;

  /** Of pages that aren't ours the browser asks the user. */
  const permit = async (origin: string, setting: 'granted' | 'prompt' = 'granted') => {
    // A refused permission is logged and the next one tried, so permit doesn't reject when a
    // browser doesn't know one of the names.
    for (const name of PERMISSIONS)
      await browser.connection
        .send('Browser.setPermission', { permission: { name }, setting, origin })
        .catch((error) => log('debug', `${origin}: ${error.message}`));
  };

  // Also runs for each restart, so it reads the secure origins afresh and puts all listeners on
  // the new connection. They are in place before auto-attach is switched on, so no target is
  // missed.
  const start = async () => {
    const secure = secureOrigins.read();
    browser = await startBrowser({
      file,
      profile,
      headless,
      arguments: [
        `--host-resolver-rules=MAP ${new URL(PAGES_ORIGIN).host}:80 127.0.0.1:${pages.port}`,
        ...(secure.length ? [`--unsafely-treat-insecure-origin-as-secure=${secure}`] : []),
        ...(options.disableGpu ? ['--disable-gpu'] : []),
        ...(options.browserArguments ?? []),
      ],
    });
    const { connection } = browser;
    connection.on('Target.attachedToTarget', ({ sessionId, targetInfo: { targetId, url, openerId } }) => {
      // The target is held before its first script runs, because of waitForDebuggerOnStart. One
      // that nobody takes must be let go here, or it would hang. A window that was asked for is
      // known by its address; otherwise a page opened by one of our windows is adopted as a popup.
      const target = { id: targetId, session: connection.session(sessionId) };
      const opener = [...windows.values()].find((window) => window.target?.id === openerId);
      const take = awaited.get(url) ?? (opener && ((popup: Target) => void adopt(popup, opener)));
      if (take) take(target);
      else target.session.send('Runtime.runIfWaitingForDebugger').catch(() => {}); // none of ours, such as the developer tools
    });
    connection.on('Target.detachedFromTarget', ({ sessionId }) => connection.forget(sessionId));
    connection.on('Target.targetDestroyed', ({ targetId }) => {
      for (const window of windows.values()) if (window.target?.id === targetId) window.detached();
    });
    connection.on('Target.targetInfoChanged', ({ targetInfo: { targetId, title } }) => {
      for (const window of windows.values()) if (window.target?.id === targetId) window.title = title;
    });
    const filter = [{ type: 'page' }];
    await Promise.all([
      connection.send('Target.setDiscoverTargets', { discover: true }),
      connection.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true, filter }),
      downloads.watch(connection),
      ...[...origins].map((origin) => permit(origin)),
    ]);
    // Reached only after the setup has succeeded. If the browser fails before, start rejects and
    // its caller deals with it, not ended.
    connection.closed.then(ended);
  };

  /** Opens a window; a hidden one never appears on the screen. */
  const openTarget = async (name: string, hidden = false): Promise<Target> => {
    // The browser remembers the place of each kind of window: names that differ by a number are of one kind.
    const url = `${BLANK_PAGE}/${encodeURIComponent(name.replace(/\d+/g, ''))}?${++count}`;
    let patience: NodeJS.Timeout | undefined;
    try {
      return await new Promise((resolve, reject) => {
        // Entered before the browser is asked, since the attach event looks the target up by this
        // address. With count at 4, the name mail-7 gives an address ending in `mail-?5`: the kind
        // stays the same, and the number tells the requests apart.
        awaited.set(url, resolve);
        patience = setTimeout(reject, WINDOW_PATIENCE_MS, new Error('the browser opened no window'));
        const unseen = hidden && ({ windowState: 'minimized', focus: false } as const);
        // Only createTarget can report a refusal. What openWindow answers isn't looked at, so a
        // window that never comes is noticed by the timer.
        if (hidden || headless) browser.connection.send('Target.createTarget', { url, newWindow: true, ...unseen }).catch(reject);
        else browser.openWindow(url);
      });
    } finally {
      // After a timeout, a target that still arrives finds no entry and isn't taken for this
      // request.
      clearTimeout(patience);
      awaited.delete(url);
    }
  };

  /** Does something in a page that nobody sees. */
  const unseen = async <T>(work: (target: Target) => Promise<T>): Promise<T> => {
    // The page is still held when the certificates are watched, and only then runs, so nothing
    // loads unwatched. It is closed even when the work fails, and nobody waits for the closing.
    const target = await openTarget('unseen', true);
    try {
      await watchCertificates(target.session, options);
      await target.session.send('Runtime.runIfWaitingForDebugger');
      return await work(target);
    } finally {
      browser.connection.send('Target.closeTarget', { targetId: target.id }).catch(() => {});
    }
  };

  // --- windows

  const services: WindowServices = {
    options,
    receiver,
    messages,
    parts,
    // A function, not the connection itself: each start makes a new one, and a kept one would be
    // dead after a restart.
    browser: () => browser.connection,
    // Built from the origins as they are at the call, so a change of them needs installScript to
    // reach the windows. speaksAnywhere is true only for a window without host access that has a
    // preload.
    script: ({ name, hostAccess, preload, minWidth = 0, minHeight = 0 }, secret) =>
      bridgeScript(
        {
          secret,
          receiver,
          syncPath: SYNC_PATH,
          windowName: name,
          origins: [...origins],
          speaksAnywhere: !hostAccess && preload !== undefined,
          minWidth,
          minHeight,
          parts: PAGES_ORIGIN + PARTS_PATH,
          partsToken: parts.token,
          blankPage: BLANK_PAGE,
        },
        preload,
      ),
    isAllowed,
    // Such a window never has host access, whatever its opener has, while a popup that is adopted
    // takes over its opener's.
    openFor(opener, url) {
      open({ name: `${opener.name}-${++count}`, hostAccess: false }, url).catch((error) => log('error', `${url}: ${error}`));
    },
    onClosed(window) {
      // The name may belong to a newer window by now, which must stay when the older one reports
      // its end.
      if (windows.get(window.name) === window) windows.delete(window.name);
    },
  };

  /** Takes care of a window that a page has opened itself. */
  const adopt = async (target: Target, opener: BrowserWindow) => {
    // The browser has made the target already, so it is attached directly, without openTarget or
    // the queue of open.
    const window = new BrowserWindow({ name: `${opener.name}-${++count}`, hostAccess: opener.template.hostAccess }, services, opener.url);
    windows.set(window.name, window);
    await window.attach(target).catch((error) => log('warn', `window ${window.name}: ${error}`));
  };

  /** A page that can't be loaded is told to the window's listeners. */
  const load = (window: BrowserWindow, url: string) => window.load(url).catch((error) => log('debug', String(error)));

  // Serves new windows and restored ones alike. A page that fails to load leaves its window open,
  // as load catches that; a failure to open, attach or place the window reaches the caller.
  const show = async (window: BrowserWindow, url: string) => {
    const { name, hidden, modalFor } = window.template;
    await window.attach(await openTarget(name, hidden));
    if (modalFor) windows.get(modalFor)?.waitFor(window);
    await Promise.all([load(window, url), !hidden && window.takePlace()]);
  };

  /** Windows that are being opened, by their names. */
  const opening = new Map<string, Promise<void>>();
  // A window that already has the name is changed and gets the new address; otherwise one is made.
  // It is in the map before its page loads, so it can be found by name meanwhile.
  const openNow = async (template: WindowTemplate, url: string): Promise<ShellWindow> => {
    const there = windows.get(template.name);
    const window = there ?? new BrowserWindow(template, services);
    windows.set(template.name, window);
    window.holdEvents();
    try {
      if (there) await there.change(template).then(() => load(there, url));
      else await show(window, url);
      return window;
    } catch (error) {
      if (window.closed) return window; // by the user, already
      // Only a window made by this call is taken out again; one that was there before keeps its
      // name.
      if (!there) windows.delete(template.name);
      throw error;
    } finally {
      // Runs after failures as well, and a turn later, so that the caller has the window in hand
      // by then.
      setImmediate(() => window.announce());
    }
  };
  // Calls for one name run in order, those for different names side by side. If a is opened twice,
  // the second call waits for the first, and only the second removes the entry, since the first no
  // longer finds its own promise there. A failed call rejects for its own caller but doesn't hold
  // up the next.
  const open = (template: WindowTemplate, url: string): Promise<ShellWindow> => {
    const { name } = template;
    const opened = (opening.get(name) ?? Promise.resolve()).then(() => openNow(template, url));
    // The next one comes after those who opened this one have heard of its page.
    const done = opened.then(nextTurn, nextTurn).then(() => void (opening.get(name) === done && opening.delete(name)));
    opening.set(name, done);
    return opened;
  };

  // --- the browser's end

  let stopped = false;
  /** The browser is being ended on purpose and comes back. */
  let renewing = false;
  // Makes the first end count as infinitely long after the last, so it always leads to a restart.
  let lastEnd = Number.NEGATIVE_INFINITY;
  let restored = Promise.resolve();
  const goneHandlers: (() => void)[] = [];

  /** Brings all windows back with their last addresses. */
  const restore = async () => {
    // Noted before the start, so that popups adopted meanwhile aren't shown a second time. The
    // windows come back one after another, and the first that fails ends the restoring.
    const last = [...windows.values()].map((window) => ({ window, url: window.url }));
    await start();
    for (const { window, url } of last) await show(window, url);
  };

  // Decides between a restart and giving up. An end 20 seconds after the last one is a loop, one
  // after 45 seconds isn't; each end moves the mark. A loop and a failed restart take the same way
  // out: the windows are detached and the handlers of onGone are told, unless the shell is
  // stopping.
  const ended = () => {
    if (stopped || renewing) return;
    const loop = Date.now() - lastEnd < CRASH_LOOP_MS;
    lastEnd = Date.now();
    log('error', `the browser ended by itself; it is ${loop ? 'not ' : ''}started again`);
    for (const window of [...windows.values()]) window.lost();
    restored = (loop ? Promise.reject(new Error('it ended twice in a short time')) : restore()).catch((error) => {
      log('error', `no browser any longer: ${error}`);
      for (const window of [...windows.values()]) window.detached();
      if (!stopped) for (const handler of goneHandlers) handler();
    });
  };

  const stop = async () => {
    // Set first, so that ended doesn't take this for a crash. A restart under way is waited for,
    // as its browser would otherwise survive the stop. The page server goes last, after the
    // browser that uses it.
    stopped = true;
    await restored;
    await browser.stop();
    await pages.close();
  };
  let stopping: Promise<void> | undefined;

  /** Older browsers tell them to a page alone. They are asked once, as that takes a moment. */
  let known: Promise<readonly Display[]> | undefined;
  const displays = async (): Promise<readonly Display[]> => {
    // A browser without this command rejects, which leads to the way through a page.
    const told = await browser.connection.send('Emulation.getScreenInfos').catch(() => undefined);
    if (told)
      return told.screenInfos.map((screen) => ({
        primary: screen.isPrimary,
        bounds: { x: screen.left, y: screen.top, width: screen.width, height: screen.height },
        workArea: { x: screen.availLeft, y: screen.availTop, width: screen.availWidth, height: screen.availHeight },
      }));
    known ??= unseen(async ({ session }) => {
      await session.send('Page.enable');
      await session.send('Page.navigate', { url: BLANK_PAGE });
      // The script needs the window-management permission, which start has given to the origin of
      // this page. awaitPromise waits for the screens, and returnByValue brings plain data instead
      // of a reference into the page.
      const { result } = await session.send('Runtime.evaluate', { expression: DISPLAYS, awaitPromise: true, returnByValue: true });
      return result.value as readonly Display[];
    });
    return known;
  };

  await start().catch(async (error) => {
    // Without this, the server would go on listening and keep the process alive.
    await pages.close();
    throw error;
  });

  return {
    handle: messages.handle,
    handleSync: messages.handleSync,
    shared: messages.shared,
    bus: messages.bus,
    connect: messages.connect,
    // The path comes without a leading slash.
    pageUrl: (path) => `${PAGES_ORIGIN}/${path}`,
    allowOrigin(origin) {
      // The origin joins the set before the scripts are installed, because they carry the list.
      // The file is for the next browser, the permissions are for the one that runs.
      origins.add(origin);
      secureOrigins.add(origin);
      void permit(origin);
      for (const window of windows.values()) window.installScript();
    },
    disallowOrigin(origin) {
      // The host's own origin can't be taken away, and permissions are reset only for an origin
      // that was in the set.
      if (origin !== PAGES_ORIGIN && origins.delete(origin)) void permit(origin, 'prompt');
      for (const window of windows.values()) window.installScript();
    },
    open,
    window: (name) => windows.get(name),
    windows: () => [...windows.values()],
    async focusedWindow() {
      // One fixed list, so that the answers match the windows by index. With no window in focus
      // the result is undefined.
      const all = [...windows.values()];
      const focused = await Promise.all(all.map((window) => window.hasFocus()));
      return all.find((_, index) => focused[index]);
    },
    displays,
    async workArea() {
      const all = await displays();
      const primary = all.find((display) => display.primary) ?? all[0];
      if (!primary) throw new Error('the browser knows no display');
      return primary.workArea;
    },
    async download(window, url, folder, fileName, onProgress) {
      // The caller has settled the place, so the name that the server suggests plays no part.
      const path = join(folder, fileName);
      log('debug', `download for the window ${window.name}: ${url}`);
      await unseen((target) => downloads.save(target, url, () => path, onProgress));
      return path;
    },
    async downloadForUser(url, isKept) {
      let path = '';
      // Answers undefined for a name whose file exists and is to be kept; an existing file that
      // isn't kept may be used. path holds the last name asked about, which is what the caller
      // gets in the end.
      const placeOf = (fileName: string) => {
        const folder = downloadFolder();
        mkdirSync(folder, { recursive: true });
        path = join(folder, fileName);
        return existsSync(path) && isKept(path) ? undefined : path;
      };
      await unseen((target) => downloads.save(target, url, placeOf));
      return path;
    },
    onDownload: downloads.onDownload,
    async clearStorage() {
      // Keeps ended from taking this for a crash, so the windows are told here that their browser
      // is lost. The profile can be deleted only after the browser has stopped using it, and
      // restore then starts with an empty one.
      renewing = true;
      try {
        for (const window of [...windows.values()]) window.lost();
        await browser.stop();
        rmSync(profile, { recursive: true, force: true });
        await restore();
      } finally {
        renewing = false;
      }
    },
    async forgetSite(origin) {
      const forget = ({ session }: Pick<Target, 'session'>) => session.send('Storage.clearDataForOrigin', { origin, storageTypes: 'all' });
      // Any page passes it on: opening one for it takes longer than all the rest.
      const shown = [...windows.values()].find((window) => window.target)?.target;
      // Without a window that has a target, a hidden page is opened for this and closed again.
      await (shown ? forget(shown) : unseen(forget));
    },
    // These run when the browser is given up, not after stop or a restart that worked.
    onGone: (handler) => void goneHandlers.push(handler),
    stop() {
      // Later calls get the same promise, so the ending runs once.
      stopping ??= stop();
      return stopping;
    },
  };
}
