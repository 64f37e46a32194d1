import type { KeptLogin } from 'shared/md';
import { authConfig } from '#configs/authConfig';

const now = () => Math.round(Date.now() / 1000);

type StoredLogin = Pick<KeptLogin, 'id' | 'replicationToken' | 'expires'>;

function parse(text: string | null): StoredLogin | undefined {
  try {
    return JSON.parse(text ?? 'null') ?? undefined;
  } catch {
    return undefined;
  }
}

/**
 * The login that this page has, once another page of the browser has logged in or out. What is written here must not be saved in
 * the name of who works there.
 */
let own: StoredLogin | undefined;
globalThis.addEventListener?.('storage', ({ key, oldValue, newValue }) => {
  if (key === authConfig.storageKey && parse(oldValue)?.id !== parse(newValue)?.id) own ??= parse(oldValue);
});

const read = (): StoredLogin | undefined => own ?? parse(localStorage.getItem(authConfig.storageKey));

export function storeLogin(login: KeptLogin): void {
  own = undefined;
  localStorage.setItem(authConfig.storageKey, JSON.stringify({ expires: now() + login.ttl, ...login }));
}

/** The server lets the login last so many seconds from now on. */
export function prolongLogin(seconds: number): void {
  const login = read();
  if (!login) return;
  const prolonged = { ...login, expires: now() + seconds };
  if (own) own = prolonged;
  else localStorage.setItem(authConfig.storageKey, JSON.stringify(prolonged));
}

export function forgetLogin(): void {
  if (!own) localStorage.removeItem(authConfig.storageKey);
  own = undefined;
}

/** The token that stands for the login in every request, bare. */
export const getAccessToken = (): string | undefined => read()?.id;

/** What opens the databases that are replicated with the server, beside the token. */
export const getReplicationToken = (): string | undefined => read()?.replicationToken;

/** Whether the login is over, or will be in so many seconds. */
export const isLoginExpired = (within = 0): boolean => (read()?.expires ?? Number.POSITIVE_INFINITY) <= now() + within;
