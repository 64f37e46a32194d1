import type { BridgeMessage, SyncAnswer, SyncCall } from '#shell/bridge';
import type { Page } from '#shell/page-link';
import { payloadCodec } from '#shell/payload';
import type { Caller, Shell, ShellOptions, ShellWindow } from '#shell/types';
import type { BrowserWindow } from '#shell/window';

interface Handler {
  readonly channel: string;
  readonly handler: (payload: never, caller: Caller) => unknown;
  readonly from: readonly string[] | undefined;
}

const textOf = (error: unknown) => (error instanceof Error ? (error.stack ?? error.message) : String(error));

/** Carries messages between the host and its pages, and from one page to another. */
export interface Messages extends Pick<Shell, 'handle' | 'handleSync' | 'shared' | 'bus' | 'connect'> {
  take(page: Page, message: BridgeMessage): void;
  answer(page: Page, call: SyncCall): Promise<SyncAnswer>;
  /** Nothing goes to the page any longer, and nobody waits for it. */
  forget(page: Page): void;
}

export function createMessages(windows: ReadonlyMap<string, BrowserWindow>, log: ShellOptions['log']): Messages {
  const codec = payloadCodec();
  const handlers = new Set<Handler>();
  const syncHandlers = new Set<Handler>();
  const register = (all: Set<Handler>, one: Handler) => {
    all.add(one);
    return () => void all.delete(one);
  };
  /** Outside pages, where a script of the host's own speaks, reach only those who expect their window. */
  const handlersFor = (all: ReadonlySet<Handler>, channel: string, { window, isOwn }: Page) =>
    [...all].filter((one) => one.channel === channel && (one.from ? one.from.includes(window.name) : isOwn));

  const shared = new Map<string, unknown>();
  /** Pages that have read shared values and so hear of their changes. */
  const readers = new Set<Page>();
  const busListeners = new Map<string, Set<(payload: unknown, from: string) => void>>();
  const ports = new Map<number, readonly Page[]>();
  let lastPort = 0;

  const closePort = (id: number, by: Page) => {
    const ends = ports.get(id) ?? [];
    if (!ends.includes(by)) return;
    ports.delete(id);
    for (const end of ends) if (end !== by) end.tell('close-port', '[]', id);
  };
  const passOn = (text: string, event: string, to: (window: BrowserWindow) => boolean, from: string) => {
    for (const window of windows.values()) if (to(window) && window.page?.isOwn) window.page.tell('bus', text, event, from);
  };

  const run = async ({ channel, handler }: Handler, payload: unknown, caller: Caller) => {
    try {
      await handler(payload as never, caller);
    } catch (error) {
      log('error', `${channel}: ${textOf(error)}`);
    }
  };

  return {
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
        passOn(codec.encode(payload), event, ({ name }) => windowName === undefined || name === windowName, '');
      },
      on(event, handler) {
        const listeners = busListeners.get(event) ?? new Set();
        busListeners.set(event, listeners.add(handler));
        return () => void listeners.delete(handler);
      },
    },

    connect(one, other, tag) {
      const pageOf = ({ name }: ShellWindow) => {
        const page = windows.get(name)?.page;
        if (!page?.isOwn) throw new Error(`the window ${name} has no page that could be connected`);
        return page;
      };
      const ends = [pageOf(one), pageOf(other)] as const;
      const id = ++lastPort;
      ports.set(id, ends);
      ends[0].tell('open-port', '[]', id, tag, other.name);
      ends[1].tell('open-port', '[]', id, tag, one.name);
    },

    take(page, message) {
      const [kind, text, about] = message;
      const { window, origin, isOwn } = page;
      if (kind === 'send') {
        const found = handlersFor(handlers, message[2], page);
        if (!found.length) log('warn', `nobody takes the message ${about} from ${origin} in the window ${window.name}`);
        const payload = codec.decode(text, page.carrier);
        for (const one of found) void run(one, payload, { window, origin });
      } else if (!isOwn) {
        log('warn', `refused a message of ${origin} in the window ${window.name}`);
      } else if (kind === 'bus') {
        const [, , event, to] = message;
        passOn(text, event, (other) => (to === null ? other !== window : other.name === to), window.name);
        if (to === null) for (const listener of busListeners.get(event) ?? []) listener(codec.decode(text), window.name);
      } else if (kind === 'port') {
        const ends = ports.get(message[2]) ?? [];
        if (ends.includes(page)) for (const end of ends) if (end !== page) end.tell('port', text, message[2]);
      } else if (kind === 'close-port') {
        closePort(message[2], page);
      }
    },

    async answer(page, { kind, payload, about }) {
      const { window, origin } = page;
      if (kind === 'shared' && page.isOwn) {
        readers.add(page);
        return { value: codec.encode(Object.fromEntries(shared)) };
      }
      const [one] = handlersFor(syncHandlers, about, page);
      if (kind !== 'call' || !one) {
        log('warn', `nobody answers ${about} to ${origin} in the window ${window.name}`);
        return { error: `nobody answers ${about}` };
      }
      try {
        const answer = await one.handler(codec.decode(payload, page.carrier) as never, { window, origin });
        return { value: codec.encode(answer, page.carrier) };
      } catch (error) {
        log('error', `${about}: ${textOf(error)}`);
        return { error: error instanceof Error ? error.message : String(error) };
      }
    },

    forget(page) {
      readers.delete(page);
      for (const id of [...ports.keys()]) closePort(id, page);
    },
  };
}
