import type {} from 'shared/host';
import { storageKeys } from 'shared/storage-keys';

/** Where the login is kept in the page's storage, and where a logout leads. */
export const authConfig = {
  storageKey: storageKeys.login,
  lastLoginStorageKey: storageKeys.lastLogin,
  keepLoggedInStorageKey: 'keep_login',
  /** Marks the start that follows the login page: it goes ahead even if the login isn't kept. */
  afterLoginStorageKey: 'keep_login_tmp',
  /** The desktop program shows its login page in place of this address. */
  logoutRedirect: globalThis.host ? '/--vesk-login' : '/',
} as const;
