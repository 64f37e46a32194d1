import type { HelloAnswer } from 'shared/md';
import toBoolean from 'shared/to-boolean';
import { authConfig } from '#configs/authConfig';
import { serverInfo } from '#configs/serverInfo';
import { createError } from '#libs/errors';
import type { CurrentUser } from '#reducers/current-user';
import { endLogin } from '#services/authentication';
import { apiS, path, setIdentityHeader } from '#services/endpoints';

/** Asks the server who is logged in, and tells the host. */
export async function fetchUserData(): Promise<CurrentUser> {
  const stored = (key: string) => localStorage.getItem(key) ?? '';
  const query = { uiVer: stored('vesk_version_info'), uiHostname: stored('vesk_hostname') };
  const {
    updates: _updates,
    upgrade: _upgrade,
    classOptions: _classOptions,
    news: _news,
    ...hello
  } = await apiS.find<HelloAnswer & { updates?: unknown }>(path`hello`, query);
  if (!hello.user) throw createError('the answer names no user', { statusCode: 401 });
  setIdentityHeader(hello.user.ci);
  globalThis.host?.sendSync('ui-user-info', { ...hello, serverInfo });
  return { ...hello.user, serverName: hello.serverName, serverVersion: hello.serverVersion };
}

/** Leaves nothing behind that the user doesn't want kept, then tells the host that the program may end. */
async function quit(): Promise<void> {
  const keep = toBoolean(localStorage.getItem(authConfig.keepLoggedInStorageKey));
  if (!keep) await endLogin();
  globalThis.host?.sendSync('ui-quit', { allGood: true });
  // Should the user stay after all, the program shows its login page.
  if (!keep) location.assign(authConfig.logoutRedirect);
}

declare global {
  interface Window {
    /** Called by the host before the program ends; true says that the page answers by itself. */
    safeQuit?: () => true;
  }
}

export function installQuit(): void {
  window.safeQuit = () => {
    void quit();
    return true;
  };
}
