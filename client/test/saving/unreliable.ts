import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { type AddressInfo, connect, type Socket } from 'node:net';
import { onTestFinished } from 'vitest';
import { type RunningServer, startServer } from '../../../server/test/server-process.ts';

export interface Call {
  readonly method: string;
  /** Below `api/`, without the query. */
  readonly path: string;
  // biome-ignore lint/suspicious/noExplicitAny: tests look into bodies of every kind
  readonly body: any;
}

/** What happens to a call: it is answered, refused, lost before the server gets it, or its answer is lost. */
export type Fate = 'answered' | 'refused' | 'lost' | 'unanswered';

/** A practice behind a line that tests can cut. */
export interface UnreliableServer {
  readonly url: string;
  /** All calls that came to the line, in order. */
  readonly calls: Call[];
  /** Decides over each call; everything is answered at first. */
  fate: (call: Call) => Fate | Promise<Fate>;
  readonly server: RunningServer;
}

/** The same with a server process of its own. */
export interface CrashingServer extends UnreliableServer {
  /** Ends it as a crash would. */
  kill(): Promise<void>;
  /** Ends it so and starts it again on the same data, after earlier restarts. */
  restart(): Promise<void>;
}

async function read(request: IncomingMessage): Promise<string> {
  let text = '';
  for await (const chunk of request.setEncoding('utf8')) text += chunk;
  return text;
}

const refusal = { error: { message: 'Server je zaneprázdnený', statusCode: 503, details: { _md: true } } };

export const startUnreliable = (server: RunningServer): Promise<UnreliableServer> => openLine(() => server);

export async function startCrashing(data: string): Promise<CrashingServer> {
  let running = await startServer(data);
  let restarts: Promise<void> = Promise.resolve();
  return Object.assign(await openLine(() => running), {
    kill: () => running.kill(),
    restart() {
      restarts = restarts.then(async () => {
        await running.kill();
        running = await startServer(data);
      });
      return restarts;
    },
  });
}

async function openLine(running: () => RunningServer): Promise<UnreliableServer> {
  const onTestEnd: (() => void)[] = [];

  async function forward({ method = '', url, headers }: IncomingMessage, body: string, response: ServerResponse, isHeard: boolean) {
    const { host: _host, connection: _connection, 'content-length': _length, ...own } = headers;
    const answer = await fetch(running().url + url, { method, headers: own as Record<string, string>, ...(body && { body }) });
    const text = await answer.text();
    if (!isHeard) return void response.destroy();
    response.writeHead(answer.status, { 'content-type': answer.headers.get('content-type') ?? 'text/plain' });
    response.end(text);
  }

  const line = createServer(async (request, response) => {
    const body = await read(request);
    const isJson = request.headers['content-type'] === 'application/json';
    const path = request.url?.split('?', 1)[0]?.replace('/api/', '') ?? '';
    const call: Call = { method: request.method ?? '', path, body: isJson && body ? JSON.parse(body) : undefined };
    self.calls.push(call);
    const fate = await self.fate(call);
    if (fate === 'lost') response.destroy();
    else if (fate === 'refused') response.writeHead(503, { 'content-type': 'application/json' }).end(JSON.stringify(refusal));
    else await forward(request, body, response, fate === 'answered').catch(() => response.destroy()); // the server is down
  });
  // The push channel has no failures of its own: it breaks with the server.
  line.on('upgrade', ({ method, url, headers }, socket: Socket, head) => {
    const server = connect(running().port, '127.0.0.1', () => {
      const lines = Object.entries(headers).map(([name, value]) => `${name}: ${value}`);
      server.write(`${[`${method} ${url} HTTP/1.1`, ...lines].join('\r\n')}\r\n\r\n`);
      server.write(head);
      server.pipe(socket).pipe(server);
    });
    server.on('error', () => socket.destroy()).on('close', () => socket.destroy());
    socket.on('error', () => server.destroy()).on('close', () => server.destroy());
    onTestEnd.push(() => server.destroy());
  });
  await new Promise<void>((done) => line.listen(0, '127.0.0.1', done));
  onTestFinished(() => {
    for (const end of onTestEnd) end();
    line.closeAllConnections();
    line.close();
  });

  const self: UnreliableServer = {
    url: `http://127.0.0.1:${(line.address() as AddressInfo).port}`,
    calls: [],
    fate: () => 'answered',
    get server() {
      return running();
    },
  };
  return self;
}
