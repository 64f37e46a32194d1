import { createReadStream } from 'node:fs';
import { realpath, stat } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { extname, join, sep } from 'node:path';

import { PARTS_PATH, type Parts } from '#shell/parts';

const TYPES: Readonly<Record<string, string>> = {
  '.css': 'text/css; charset=utf-8',
  '.gif': 'image/gif',
  '.html': 'text/html; charset=utf-8',
  '.ico': 'image/x-icon',
  '.jpg': 'image/jpeg',
  '.js': 'text/javascript; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.map': 'application/json; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.pdf': 'application/pdf',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.txt': 'text/plain; charset=utf-8',
  '.wasm': 'application/wasm',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
};

/**
 * The name of the host's own pages. Only the shell's browser knows where it leads, so the pages keep their origin, and what
 * they store, whichever port the server gets; and no other program can take their place.
 */
export const PAGES_ORIGIN = 'http://vesk.localhost';

/** Shown by a new window until it gets its first page. */
const BLANK_PATH = '/~blank';
export const BLANK_PAGE = PAGES_ORIGIN + BLANK_PATH;

/** The kind of a file, by the ending of its name. */
export const mimeType = (file: string): string => TYPES[extname(file).toLowerCase()] ?? 'application/octet-stream';

export interface PageServer {
  readonly port: number;
  close(): Promise<void>;
}

/** The file that an address of the host's own pages stands for, if it lies in their folder. */
async function findFile(folder: string, url: string): Promise<string | undefined> {
  try {
    const path = decodeURIComponent(new URL(url, PAGES_ORIGIN).pathname);
    if (path.includes('\0') || path.split(/[\\/]/).some((part) => part.startsWith('.'))) return undefined;
    const file = await realpath(join(folder, path));
    return file.startsWith(folder + sep) && (await stat(file)).isFile() ? file : undefined;
  } catch {
    return undefined; // no such file, or no address
  }
}

/** Serves the host's own pages to the shell's browser, on this computer alone. */
export async function servePages(pages: string, parts: Parts): Promise<PageServer> {
  const folder = await realpath(pages);
  const server = createServer(async (request, response) => {
    const { method, headers, url = '' } = request;
    const answer = (status: number, text: string) =>
      response.writeHead(status, { 'content-type': 'text/html; charset=utf-8', 'cache-control': 'no-store' }).end(text);
    // Pages of other addresses that lead here, and programs that try the port, get nothing.
    if (headers.host !== new URL(PAGES_ORIGIN).host) return answer(403, '');
    if (url.startsWith(PARTS_PATH)) return parts.serve(request, response);
    if (method !== 'GET' && method !== 'HEAD') return answer(405, '');
    if (url.startsWith(BLANK_PATH)) return answer(200, '<!doctype html><title>&#8203;</title>');
    const file = await findFile(folder, url);
    if (!file) return answer(404, '');
    const { size, mtimeMs } = await stat(file);
    const etag = `"${size}-${mtimeMs}"`;
    if (headers['if-none-match'] === etag) return response.writeHead(304, { etag }).end();
    response.writeHead(200, {
      etag,
      'content-length': size,
      'content-type': mimeType(file),
      // Built files carry their content's hash in the name. Kept unasked, they also keep the browser's translation of them.
      'cache-control': url.includes('/assets/') ? 'max-age=31536000, immutable' : 'no-cache',
      'x-content-type-options': 'nosniff',
      'content-security-policy': "frame-ancestors 'self'",
    });
    if (method === 'HEAD') return response.end();
    createReadStream(file)
      .on('error', () => response.destroy())
      .pipe(response);
  });
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject).listen(0, '127.0.0.1', resolve);
  });
  return {
    port: (server.address() as AddressInfo).port,
    close: () =>
      new Promise((resolve) => {
        server.close(() => resolve());
        server.closeAllConnections();
      }),
  };
}
