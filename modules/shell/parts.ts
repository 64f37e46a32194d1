import { randomBytes } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import type { Page } from '#shell/page-link';
import type { PartCarrier } from '#shell/payload';

/** The path of the parts, on the server of the host's own pages. */
export const PARTS_PATH = '/~part/';

interface Part {
  readonly bytes: Buffer;
  /** The only page that may fetch the part; none when it waits for the host. */
  readonly reader: Page | undefined;
}

/**
 * Long messages and large byte data don't go through the browser's protocol, which takes seconds for a document of many megabytes,
 * but between the pages and a server of the host. An address can't be guessed and serves once.
 */
export interface Parts {
  /** What own pages need to know to bring their parts. */
  readonly token: string;
  /** The way of the parts in messages from and to a page. */
  carrier(page: Page): PartCarrier;
  serve(request: IncomingMessage, response: ServerResponse): Promise<void>;
  forget(page: Page): void;
}

export function createParts(isAllowed: (origin: string) => boolean): Parts {
  const token = randomBytes(16).toString('hex');
  const parts = new Map<string, Part>();
  const add = (part: Part) => {
    const id = randomBytes(16).toString('hex');
    parts.set(id, part);
    return id;
  };
  const take = (id: string) => {
    const part = parts.get(id);
    parts.delete(id);
    return part?.bytes;
  };

  return {
    token,
    carrier: (reader) => ({
      put: (part) => add({ bytes: typeof part === 'string' ? Buffer.from(part) : Buffer.from(part), reader }),
      get(id, isText) {
        const bytes = take(id);
        if (!bytes) throw new Error('a part of the message is missing');
        return isText ? bytes.toString() : new Uint8Array(bytes.buffer, bytes.byteOffset, bytes.byteLength);
      },
    }),

    async serve(request, response) {
      const { method, url = '', headers } = request;
      const name = url.slice(PARTS_PATH.length);
      const { origin } = headers;
      const head = { 'cache-control': 'no-store', ...(origin && isAllowed(origin) && { 'access-control-allow-origin': origin }) };
      if (method === 'POST' && name === token) {
        const received: Buffer[] = [];
        for await (const data of request) received.push(data);
        response.writeHead(200, head).end(add({ bytes: Buffer.concat(received), reader: undefined }));
      } else {
        const bytes = take(name);
        response.writeHead(bytes ? 200 : 404, head).end(bytes);
      }
    },

    forget(page) {
      for (const [id, { reader }] of parts) if (reader === page) parts.delete(id);
    },
  };
}
