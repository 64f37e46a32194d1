import type { HostBridge, HostPort } from 'shared/host';
import { payloadCodec } from '#shell/payload';

/** Path that a page's synchronous calls go to, on its own origin; the host answers them before they reach the network. */
export const SYNC_PATH = '/~vesk-host';

export interface BridgeSettings {
  /** Name of the function that the browser adds to the page, and of the one that the host calls there. */
  readonly binding: string;
  readonly windowName: string;
  /** Pages of these origins get `window.host`. */
  readonly origins: readonly string[];
  readonly syncPath: string;
}

/** What a page tells the host: the kind of the message, its text, and further words that depend on the kind. */
export type BridgeMessage =
  | readonly ['send', payload: string, channel: string]
  | readonly ['bus', payload: string, event: string, windowName: string | null]
  | readonly ['port', payload: string, id: number]
  | readonly ['close-port', payload: string, id: number]
  | readonly ['leave', payload: string, url: string]
  | readonly ['close', payload: string];

/** What the host tells a page. */
export type HostMessage =
  | readonly ['send', payload: string, channel: string]
  | readonly ['bus', payload: string, event: string, from: string]
  | readonly ['shared', payload: string, key: string]
  | readonly ['open-port', payload: string, id: number, tag: string, other: string]
  | readonly ['port', payload: string, id: number]
  | readonly ['close-port', payload: string, id: number];

/** A synchronous call: how many messages went before it, its kind, its payload and the channel. */
export type SyncCall = readonly [before: number, kind: 'call' | 'shared', payload: string, channel: string];
export type SyncAnswer = { readonly value: string } | { readonly error: string };

/**
 * Runs in every frame of every window before the page's own scripts. It is sent there as text, so it uses nothing from
 * outside itself but its arguments.
 */
function bridge(settings: BridgeSettings, codec: ReturnType<typeof payloadCodec>) {
  const { binding, windowName, origins, syncPath } = settings;
  const page = window as unknown as Record<string, ((text: string) => void) | undefined>;
  const raw = page[binding];
  delete page[binding];

  /** Keys that the browser would take to open, close, print, save or reload something; not those for editing and zooming. */
  const isBrowserKey = ({ key, ctrlKey, metaKey, altKey, shiftKey, target }: KeyboardEvent): boolean => {
    const name = key.length === 1 ? key.toLowerCase() : key;
    const command = navigator.platform.startsWith('Mac') ? metaKey : ctrlKey;
    if (altKey) return !command && ['ArrowLeft', 'ArrowRight', 'Home'].includes(name);
    if (!command) return /^F([13567]|10|12)$/.test(name) ? !shiftKey || name !== 'F10' : shiftKey && name === 'Escape';
    if (/^[a-z]$/.test(name)) {
      const formats = 'biu'.includes(name) && (target as HTMLElement | null)?.isContentEditable;
      return !('vz'.includes(name) || (!shiftKey && ('acxy'.includes(name) || formats)));
    }
    return /^([1-9]|F4|F5|Tab|PageUp|PageDown)$/.test(name) || (shiftKey && name === 'Delete');
  };
  // The page gets such a key as if nobody had taken it, so that it can have a meaning there.
  addEventListener(
    'keydown',
    (event) => {
      if (!isBrowserKey(event)) return;
      event.preventDefault();
      let byPage = false;
      Object.defineProperties(event, {
        defaultPrevented: { get: () => byPage },
        preventDefault: {
          value: () => {
            byPage = true;
          },
        },
      });
    },
    true,
  );

  if (self !== top || !raw) return;
  let told = 0;
  const tell = (...message: BridgeMessage) => {
    told++;
    raw(JSON.stringify(message));
  };

  // The window stays while the host asks whether it may close. A page that is left for another isn't closed.
  let leaving = false;
  navigation.addEventListener('navigate', (event) => {
    if (event.destination.sameDocument) return;
    if (event.cancelable && !/^https?:/.test(event.destination.url)) {
      event.preventDefault();
      tell('leave', '[]', event.destination.url);
      return;
    }
    leaving = true;
    setTimeout(() => {
      leaving = false;
    });
  });
  addEventListener('beforeunload', (event) => {
    if (!leaving) event.preventDefault();
  });
  if (!origins.includes(self.origin)) return;
  window.close = () => tell('close', '[]');

  /** Listeners by the name that they wait for. */
  const listening = () => {
    const all = new Map<string, Set<(...values: never[]) => void>>();
    return {
      has: (name: string) => all.has(name),
      add(name: string, listener: (...values: never[]) => void) {
        const those = all.get(name) ?? new Set();
        all.set(name, those.add(listener));
        return () => void those.delete(listener);
      },
      call(name: string, ...values: unknown[]) {
        for (const listener of all.get(name) ?? []) {
          try {
            listener(...(values as never[]));
          } catch (error) {
            reportError(error);
          }
        }
      },
    };
  };

  const Request = XMLHttpRequest;
  const { open, send } = XMLHttpRequest.prototype;
  const ask = (kind: SyncCall[1], channel: string, payload: unknown): unknown => {
    const request = new Request();
    const call: SyncCall = [told, kind, codec.encode(payload), channel];
    open.call(request, 'POST', self.origin + syncPath, false);
    send.call(request, JSON.stringify(call));
    const answer = JSON.parse(request.responseText) as SyncAnswer;
    if ('error' in answer) throw new Error(answer.error);
    return codec.decode(answer.value);
  };

  const channels = listening();
  const events = listening();
  const watches = listening();
  let sharedValues: Record<string, unknown> | undefined;
  const shared = () => {
    sharedValues ??= ask('shared', '', undefined) as Record<string, unknown>;
    return sharedValues;
  };

  const ports = new Map<number, { take(message: unknown): void; end(): void }>();
  const newPorts: HostPort[] = [];
  const portListeners = new Set<(port: HostPort) => void>();
  const openPort = (id: number, tag: string, other: string) => {
    const early: unknown[] = [];
    const listeners = new Set<(message: never) => void>();
    let open = true;
    ports.set(id, {
      take(message) {
        if (!listeners.size) early.push(message);
        for (const listener of listeners) listener(message as never);
      },
      end() {
        open = false;
        ports.delete(id);
      },
    });
    const port: HostPort = {
      tag,
      other,
      post(message) {
        if (open) tell('port', codec.encode(message), id);
      },
      on(listener) {
        listeners.add(listener);
        for (const message of early.splice(0)) listener(message as never);
        return () => void listeners.delete(listener);
      },
      close() {
        if (!open) return;
        ports.get(id)?.end();
        tell('close-port', '[]', id);
      },
    };
    if (!portListeners.size) newPorts.push(port);
    for (const listener of portListeners) listener(port);
  };

  const host: HostBridge = {
    windowName,
    send: (channel, payload) => tell('send', codec.encode(payload), channel),
    sendSync: <T>(channel: string, payload?: unknown) => ask('call', channel, payload) as T,
    on: channels.add,
    shared: {
      get: <T>(key: string) => shared()[key] as T | undefined,
      watch(key, listener) {
        shared();
        return watches.add(key, listener);
      },
    },
    bus: {
      emit: (event, payload, to) => tell('bus', codec.encode(payload), event, to ?? null),
      on: events.add,
    },
    onPort(listener) {
      portListeners.add(listener);
      for (const port of newPorts.splice(0)) listener(port);
      return () => void portListeners.delete(listener);
    },
  };

  const take = (...[kind, text, ...words]: HostMessage) => {
    const payload = codec.decode(text);
    const [name, ...more] = words as [string & number, string, string];
    if (kind === 'send') channels.call(name, payload);
    else if (kind === 'bus') events.call(name, payload, ...more);
    else if (kind === 'open-port') openPort(name, ...more);
    else if (kind === 'port') ports.get(name)?.take(payload);
    else if (kind === 'close-port') ports.get(name)?.end();
    else if (kind === 'shared' && sharedValues) {
      sharedValues[name] = payload;
      watches.call(name, payload);
    }
  };
  Object.defineProperties(window, {
    host: { value: Object.freeze(host), enumerable: true },
    [binding]: { value: take },
  });
}

/** The text that gives a page the bridge. */
export const bridgeScript = (settings: BridgeSettings) =>
  // Some compilers wrap functions in a helper of this name.
  `(() => { const __name = (value) => value; (${bridge})(${JSON.stringify(settings)}, (${payloadCodec})()); })()`;
