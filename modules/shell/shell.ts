import { randomBytes } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { type BridgeMessage, bridgeScript, SYNC_PATH } from '#shell/bridge';
import { type Browser, startBrowser } from '#shell/browser';
import { BLANK_PATH, PAGES_ORIGIN, servePages } from '#shell/page-server';
import { payloadCodec } from '#shell/payload';
import type { Session } from '#shell/protocol';
import { ShellError } from '#shell/shell-error';
import type { Caller, Shell, ShellOptions, ShellWindow, WindowTemplate } from '#shell/types';
import { BrowserWindow, type Page, type WindowServices } from '#shell/window';
import { findBrowser } from './find-browser.mjs';

const WINDOW_PATIENCE_MS = 30_000;

interface Handler {
  readonly channel: string;
  readonly handler: (payload: never, caller: Caller) => unknown;
  readonly from: readonly string[] | undefined;
}

/** Starts the browser and answers once windows can be opened. */
export async function createShell(options: ShellOptions): Promise<Shell> {
  const { log, headless = false } = options;
  const { DISPLAY, WAYLAND_DISPLAY } = process.env;
  if (process.platform === 'linux' && !headless && !DISPLAY && !WAYLAND_DISPLAY)
    throw new ShellError('no-display', 'neither DISPLAY nor WAYLAND_DISPLAY names a display');
  const file = options.browser ?? findBrowser();
  if (!file) throw new ShellError('no-browser', 'no Chromium, Chrome or Edge was found');

  const codec = payloadCodec();
  const binding = `vesk${randomBytes(8).toString('hex')}`;
  const origins = new Set([PAGES_ORIGIN]);
  const windows = new Map<string, BrowserWindow>();
  const windowOf = (name: string) => windows.get(name);

  // --- messages

  const handlers = new Set<Handler>();
  const syncHandlers = new Set<Handler>();
  const handlerOf = (all: Set<Handler>, channel: string, page: Page) =>
    [...all].filter((one) => one.channel === channel && (!one.from || one.from.includes(page.window.name)));
  const register = (all: Set<Handler>, one: Handler) => {
    all.add(one);
    return () => void all.delete(one);
  };

  const shared = new Map<string, unknown>();
  /** Pages that have read shared values and so hear of their changes. */
  const readers = new Set<Page>();
  const busListeners = new Map<string, Set<(payload: unknown, from: string) => void>>();
  const ports = new Map<number, readonly Page[]>();
  let lastPort = 0;

  const closePort = (id: number, by: Page) => {
    for (const page of ports.get(id) ?? []) if (page !== by) page.tell('close-port', '[]', id);
    ports.delete(id);
  };

  const run = async ({ channel, handler }: Handler, payload: unknown, caller: Caller) => {
    try {
      await handler(payload as never, caller);
    } catch (error) {
      log('error', `${channel}: ${error instanceof Error ? error.stack : error}`);
    }
  };

  const onMessage = (page: Page, message: BridgeMessage) => {
    const [kind, text] = message;
    const caller = { window: page.window, origin: page.origin };
    if (kind === 'send') {
      const found = handlerOf(handlers, message[2], page);
      if (!found.length) log('warn', `nobody takes the message ${message[2]} of the window ${page.window.name}`);
      const payload = codec.decode(text);
      for (const one of found) void run(one, payload, caller);
    } else if (kind === 'bus') {
      const [, , event, to] = message;
      const from = page.window.name;
      for (const window of windows.values())
        if (to === null ? window !== page.window : window.name === to) window.page?.tell('bus', text, event, from);
      if (to === null) for (const listener of busListeners.get(event) ?? []) listener(codec.decode(text), from);
    } else if (kind === 'port') {
      for (const end of ports.get(message[2]) ?? []) if (end !== page) end.tell('port', text, message[2]);
    } else if (kind === 'close-port') {
      closePort(message[2], page);
    }
  };

  const services: WindowServices = {
    log,
    binding,
    blankPage: PAGES_ORIGIN + BLANK_PATH,
    browser: () => browser.connection,
    script: ({ name, preload }) => {
      const bridge = bridgeScript({ binding, windowName: name, origins: [...origins], syncPath: SYNC_PATH });
      const first = `if (self === top && !location.pathname.startsWith(${JSON.stringify(BLANK_PATH)})) { ${preload}\n}`;
      return preload ? `${bridge}\n${first}` : bridge;
    },
    isAllowed: (origin) => origins.has(origin),
    onMessage,
    async onSyncCall(page, [, kind, text, channel]) {
      if (kind === 'shared') {
        readers.add(page);
        return { value: codec.encode(Object.fromEntries(shared)) };
      }
      const [one] = handlerOf(syncHandlers, channel, page);
      if (!one) return { error: `nobody answers ${channel}` };
      try {
        const answer = await one.handler(codec.decode(text) as never, { window: page.window, origin: page.origin });
        return { value: codec.encode(answer) };
      } catch (error) {
        log('error', `${channel}: ${error instanceof Error ? error.stack : error}`);
        return { error: error instanceof Error ? error.message : String(error) };
      }
    },
    onPageLeft(page) {
      readers.delete(page);
      for (const [id, ends] of ports) if (ends.includes(page)) closePort(id, page);
    },
    onClosed(window) {
      if (windows.get(window.name) === window) windows.delete(window.name);
    },
  };

  // --- browser and windows

  /** Windows that the browser was asked to open, by the address that they show first. */
  const openings = new Map<string, (target: { readonly id: string; readonly session: Session }) => void>();
  let openingCount = 0;

  const pages = await servePages(options.pages);
  const start = async (): Promise<Browser> => {
    const profile = join(options.folder, 'browser');
    mkdirSync(profile, { recursive: true, mode: 0o700 });
    const started = await startBrowser({
      file,
      profile,
      headless,
      arguments: [
        `--host-resolver-rules=MAP ${new URL(PAGES_ORIGIN).host}:80 127.0.0.1:${pages.port}`,
        ...(options.disableGpu ? ['--disable-gpu'] : []),
        ...(options.browserArguments ?? []),
      ],
    });
    const { connection } = started;
    connection.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      const session = connection.session(sessionId);
      const opened = openings.get(targetInfo.url);
      if (opened) opened({ id: targetInfo.targetId, session });
      else session.send('Runtime.runIfWaitingForDebugger').catch(() => {});
    });
    connection.on('Target.detachedFromTarget', ({ sessionId, targetId }) => {
      connection.forget(sessionId);
      for (const window of windows.values()) if (window.targetId === targetId) window.detached();
    });
    connection.on('Target.targetInfoChanged', ({ targetInfo }) => {
      for (const window of windows.values()) if (window.targetId === targetInfo.targetId) window.title = targetInfo.title;
    });
    const attach = { autoAttach: true, waitForDebuggerOnStart: true, flatten: true, filter: [{ type: 'page' }] };
    await connection.send('Target.setDiscoverTargets', { discover: true });
    await connection.send('Target.setAutoAttach', attach);
    return started;
  };
  const browser = await start().catch(async (error) => {
    await pages.close();
    throw error;
  });

  const openTarget = async () => {
    const url = `${PAGES_ORIGIN}${BLANK_PATH}?${++openingCount}`;
    try {
      return await new Promise<{ readonly id: string; readonly session: Session }>((resolve, reject) => {
        openings.set(url, resolve);
        setTimeout(reject, WINDOW_PATIENCE_MS, new Error('the browser opened no window')).unref();
        if (headless) browser.connection.send('Target.createTarget', { url, newWindow: true }).catch(reject);
        else browser.openWindow(url);
      });
    } finally {
      openings.delete(url);
    }
  };

  const open = async (template: WindowTemplate, url: string): Promise<ShellWindow> => {
    const there = windows.get(template.name);
    if (there) {
      await there.load(url);
      return there;
    }
    const window = new BrowserWindow(template, services);
    windows.set(template.name, window);
    try {
      await window.attach(await openTarget());
      if (template.bounds) await window.setBounds(template.bounds);
      if (template.state) await window.setState(template.state);
      await window.load(url).catch((error) => log('warn', String(error)));
      return window;
    } catch (error) {
      windows.delete(template.name);
      throw error;
    } finally {
      setImmediate(() => window.announce());
    }
  };

  const reinstallScripts = () => {
    for (const window of windows.values()) void window.installScript();
  };

  return {
    pageUrl: (path) => `${PAGES_ORIGIN}/${path}`,
    allowOrigin(origin) {
      origins.add(origin);
      reinstallScripts();
    },
    disallowOrigin(origin) {
      if (origin !== PAGES_ORIGIN) origins.delete(origin);
      reinstallScripts();
    },
    open,
    window: windowOf,
    windows: () => [...windows.values()],
    async focusedWindow() {
      for (const window of windows.values()) if (await window.evaluate('document.hasFocus()')) return window;
      return undefined;
    },
    async workArea() {
      throw new Error('not built yet');
    },
    handle: (channel, handler, from) => register(handlers, { channel, handler, from }),
    handleSync: (channel, handler, from) => register(syncHandlers, { channel, handler, from }),
    shared: {
      get: (key) => shared.get(key),
      set(key, value) {
        shared.set(key, value);
        const text = codec.encode(value);
        for (const page of readers) page.tell('shared', text, key);
      },
    },
    bus: {
      emit(event, payload, windowName) {
        const text = codec.encode(payload);
        for (const window of windows.values())
          if (windowName === undefined || window.name === windowName) window.page?.tell('bus', text, event, '');
      },
      on(event, handler) {
        const listeners = busListeners.get(event) ?? new Set();
        busListeners.set(event, listeners.add(handler));
        return () => void listeners.delete(handler);
      },
    },
    connect(one, other, tag) {
      const ends = [one, other].map(({ name }) => windows.get(name)?.page).filter((page) => page !== undefined);
      if (ends.length !== 2) throw new Error(`no pages to connect in the windows ${one.name} and ${other.name}`);
      const id = ++lastPort;
      ports.set(id, ends);
      ends[0]?.tell('open-port', '[]', id, tag, other.name);
      ends[1]?.tell('open-port', '[]', id, tag, one.name);
    },
    async download() {
      throw new Error('not built yet');
    },
    onDownload() {},
    async clearStorage() {},
    onGone() {},
    async stop() {
      await browser.stop();
      await pages.close();
    },
  };
}
