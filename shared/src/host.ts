/** What the desktop host gives to its own pages as `window.host`. In a plain browser it is missing. */
export interface HostBridge {
  /** The name of the window that shows this page. */
  readonly windowName: string;
  send(channel: string, payload?: unknown): void;
  /** Stops the page until the host has answered. Not usable while the page is being left. */
  sendSync<T = unknown>(channel: string, payload?: unknown): T;
  /** Answers a function that ends the listening. */
  on(channel: string, listener: (payload: never) => void): () => void;
  /** Values that the host publishes for all its pages. */
  readonly shared: {
    get<T = unknown>(key: string): T | undefined;
    watch(key: string, listener: (value: never) => void): () => void;
  };
  /** The event bus between windows: to one window by its name, or to all others. */
  readonly bus: {
    emit(event: string, payload?: unknown, windowName?: string): void;
    on(event: string, listener: (payload: never, from: string) => void): () => void;
  };
  /** Called for each message port that the host opens between this page and another. */
  onPort(listener: (port: HostPort) => void): () => void;
}

/** One end of a message channel between two windows; messages wait until the other end listens. */
export interface HostPort {
  readonly tag: string;
  /** The name of the window at the other end. */
  readonly other: string;
  post(message: unknown): void;
  on(listener: (message: never) => void): () => void;
  close(): void;
}

declare global {
  var host: HostBridge | undefined;
}
