import { withoutSecrets } from 'shared/without-secrets';
import type { AGClientSocket } from 'socketcluster-client';
import { environment } from '#configs/environment';
import { serverInfo } from '#configs/serverInfo';
import { globalState } from '#libs/store';
import { selUserOptions } from '#reducers/app';
import { getAccessToken } from '#services/stored-login';

/** Who develops the page tells nobody of it, unless he names a service. */
export const hasCloud = (): boolean => !import.meta.env.DEV || Boolean(environment.pubsubHost);

function connectionOptions() {
  const { pubsubHost } = environment;
  const isNamed = pubsubHost && pubsubHost !== 'true';
  const address = isNamed ? (pubsubHost.includes('://') ? pubsubHost : `https://${pubsubHost}`) : serverInfo.endpointUrl;
  const { hostname, port, protocol } = new URL(address, location.href);
  const secure = protocol === 'https:';
  return {
    hostname,
    secure,
    port: Number(port) || (secure ? 443 : 80),
    // The login is for the practice's own server alone. It is read anew for each connection.
    query: isNamed
      ? {}
      : {
          get token() {
            return getAccessToken() ?? '';
          },
        },
    autoReconnectOptions: { initialDelay: 1000, randomness: 2000, maxDelay: 30_000 },
  };
}

let socket: AGClientSocket | undefined;

/** Hands over what comes, for as long as the page lives or until the stream is ended. */
async function forEach<T>(stream: AsyncIterable<T>, take: (item: T) => void): Promise<void> {
  for await (const item of stream) take(item);
}

/** Opens the page's one connection to the cloud service. It comes back by itself, and `onConnect` runs each time. */
export async function openCloud(onConnect: () => void): Promise<void> {
  const { create } = await import('socketcluster-client');
  const opened = create(connectionOptions());
  let lastError: unknown;
  forEach(opened.listener('error'), ({ error }) => {
    const { code = error.name } = error as Error & { readonly code?: unknown };
    if (code !== lastError) console.error('the cloud service', error);
    lastError = code;
  });
  forEach(opened.listener('connect'), () => {
    lastError = undefined;
    onConnect();
  });
  socket = opened;
}

/** While there is no connection nothing is sent, and nothing kept for later. */
export function tellCloud(event: string, data: unknown): void {
  if (socket?.state === 'open') socket.transmit(event, data).catch(() => {});
}

/** Asks for something and hands the answer over. Without one nothing happens. */
export function askCloud(event: string, take: (answer: unknown) => void): void {
  socket?.invoke(event, {}).then(take, () => {});
}

/** Listens on a channel; `onSubscribed` runs whenever the service has confirmed it, also after a lost connection. Answers what ends it. */
export function subscribeInCloud(name: string, take: (message: unknown) => void, onSubscribed: () => void): () => void {
  if (!socket) return () => {};
  const channel = socket.subscribe(name);
  forEach(channel, take);
  forEach(channel.listener('subscribe'), onSubscribed);
  return () => {
    channel.unsubscribe();
    channel.kill();
  };
}

/** Leaves a record for the maker. Level 0 always goes out, others only if the installation's options ask for them. Never fails. */
export function remoteLog(kind: string, payload: unknown = {}, level: number | false = 0): void {
  if (level === false) return;
  const { filter } = selUserOptions(globalState());
  if (level && filter && !(level & Number(filter))) return;
  tellCloud('ui-log', { kind, payload: withoutSecrets(payload) });
}
