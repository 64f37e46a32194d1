import type { LoginAnswer } from 'shared/md';
import { authConfig } from '#configs/authConfig';

const now = () => Math.round(Date.now() / 1000);

/** The server's answer to the login, with the second at which its token ends. */
type StoredLogin = Pick<LoginAnswer, 'id' | 'replicationToken'> & { readonly expires?: number };

function read(): StoredLogin | undefined {
  try {
    return JSON.parse(localStorage.getItem(authConfig.storageKey) ?? 'null') ?? undefined;
  } catch {
    return undefined;
  }
}

export function storeLogin(login: LoginAnswer): void {
  localStorage.setItem(authConfig.storageKey, JSON.stringify({ ...login, expires: now() + login.ttl }));
}

export const forgetLogin = (): void => localStorage.removeItem(authConfig.storageKey);

/** The token that stands for the login in every request, bare. */
export const getAccessToken = (): string | undefined => read()?.id;

/** What opens the databases that are replicated with the server, beside the token. */
export const getReplicationToken = (): string | undefined => read()?.replicationToken;

/** Whether the login is over, or will be in so many seconds. */
export const isLoginExpired = (within = 0): boolean => (read()?.expires ?? Number.POSITIVE_INFINITY) <= now() + within;
