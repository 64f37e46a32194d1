import type { LoginAnswer } from 'shared/md';
import { authConfig } from '#configs/authConfig';

const now = () => Math.round(Date.now() / 1000);

/** The server's answer to the login, with the second at which its token ends. */
type StoredLogin = Pick<LoginAnswer, 'id' | 'replicationToken'> & { readonly expires?: number };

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
globalThis.addEventListener?.('storage', ({ key, oldValue }) => {
  if (key === authConfig.storageKey) own ??= parse(oldValue);
});

const read = (): StoredLogin | undefined => own ?? parse(localStorage.getItem(authConfig.storageKey));

export function storeLogin(login: LoginAnswer): void {
  own = undefined;
  localStorage.setItem(authConfig.storageKey, JSON.stringify({ ...login, expires: now() + login.ttl }));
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
