/*
 * Turns a pair of pipes into calls with answers and events with listeners. A call sent through a
 * session gets the next number and waits in one map until take finds the answer with that number.
 * Messages without a number go to the listeners of their session and method. All sessions share
 * the pipes, the counter and both maps, and differ only in the session id they put on their calls.
 */
import type { Readable, Writable } from 'node:stream';
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js';

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;

/** The browser as a whole, or one page of it. */
export interface Session {
  send<M extends keyof Commands>(method: M, ...params: Commands[M]['paramsType']): Promise<Commands[M]['returnType']>;
  on<E extends keyof Events>(event: E, listener: (...event: Events[E]) => void): void;
  /** The page is gone, and the browser answers nothing more of it: whoever waits learns why. */
  end(reason: string): void;
}

export interface Connection extends Session {
  /**
   * Keeps no record of its own: two calls with one id give equal views of the same page.
   */
  session(id: string): Session;
  /** Drops the listeners of a page that is gone. */
  forget(id: string): void;
  /**
   * Resolves when the reading pipe closes, and never rejects.
   */
  readonly closed: Promise<void>;
}

interface Message {
  readonly id?: number;
  readonly method?: string;
  readonly params?: unknown;
  readonly sessionId?: string;
  readonly result?: unknown;
  readonly error?: { readonly message: string; readonly data?: string };
}

/** Speaks the browser's DevTools protocol over a pair of pipes; each message ends in a zero byte. */
export function connect(to: Writable, from: Readable): Connection {
  const waiting = new Map<
    number,
    { method: string; sessionId: string | undefined; resolve: (result: never) => void; reject: (error: Error) => void }
  >();
  // By session id, then by method. The browser as a whole has the empty id, as its messages carry
  // none.
  const listeners = new Map<string, Map<string, ((params: never) => void)[]>>();
  let lastId = 0;
  let open = true;

  const take = ({ id, method, params, sessionId = '', result, error }: Message) => {
    if (id !== undefined) {
      // An answer whose call was already rejected by end finds nothing here and is dropped.
      const call = waiting.get(id);
      waiting.delete(id);
      if (error) call?.reject(new Error(`${call.method}: ${error.message}${error.data ? ` ${error.data}` : ''}`));
      else call?.resolve(result as never);
    } else if (method) {
      for (const listener of listeners.get(sessionId)?.get(method) ?? []) listener(params as never);
    }
  };

  let parts: Buffer[] = [];
  from.on('data', (data: Buffer) => {
    let start = 0;
    // One chunk may hold several messages or a piece of one. After `{"id":1}`, a zero byte and
    // `{"id"`, the first is taken and the rest waits in parts. Pieces are joined as bytes before
    // decoding, so a character split between two chunks stays whole.
    for (let end = data.indexOf(0); end >= 0; end = data.indexOf(0, start)) {
      parts.push(data.subarray(start, end));
      const text = (parts.length === 1 ? parts[0] : Buffer.concat(parts))?.toString() ?? '';
      parts = [];
      start = end + 1;
      take(JSON.parse(text));
    }
    if (start < data.length) parts.push(data.subarray(start));
  });
  const closed = new Promise<void>((resolve) => {
    from.on('close', () => {
      // From here on send rejects at once, instead of waiting for an answer that can't come.
      open = false;
      for (const { method, reject } of waiting.values()) reject(new Error(`the browser is gone: ${method}`));
      waiting.clear();
      listeners.clear();
      resolve();
    });
  });
  // A broken pipe is followed by its close.
  from.on('error', () => {});
  to.on('error', () => {});

  const session = (sessionId?: string): Session => ({
    send: (method, ...[params]) =>
      new Promise((resolve, reject) => {
        if (!open) return reject(new Error(`the browser is gone: ${method}`));
        // Noted before writing, so that the answer finds its call.
        waiting.set(++lastId, { method, sessionId, resolve, reject });
        to.write(`${JSON.stringify({ id: lastId, method, params, sessionId })}\0`);
      }),
    on(event, listener) {
      const key = sessionId ?? '';
      const ofSession = listeners.get(key) ?? new Map<string, ((params: never) => void)[]>();
      listeners.set(key, ofSession);
      // A new list replaces the old one, so a listener added while an event is being told first
      // hears the next event.
      ofSession.set(event, [...(ofSession.get(event) ?? []), listener as unknown as (params: never) => void]);
    },
    end(reason) {
      // Rejects only the calls of this session; its listeners stay until forget.
      for (const [id, call] of waiting) {
        if (call.sessionId !== sessionId) continue;
        waiting.delete(id);
        call.reject(new Error(`${call.method}: ${reason}`));
      }
    },
  });

  return { ...session(), session, forget: (id) => listeners.delete(id), closed };
}
