import { qvLocalSetting } from 'shared/local-setting';
import { authConfig } from '#configs/authConfig';
import { auth } from '#services/endpoints';
import { forgetLogin } from '#services/stored-login';

/** A server that gives no answer must not keep the user. */
export const LONGEST_FAREWELL = 5000;

/** Ends the login here and, when it can be reached, on the server. */
export async function endLogin(): Promise<void> {
  try {
    await auth.ask('POST accounts/logout', {}, { within: LONGEST_FAREWELL });
  } catch (error) {
    console.error('the server could not end the login', error);
  }
  forgetLogin();
}

/** Ends the login and leaves the page. */
export async function logout(): Promise<void> {
  await endLogin();
  location.assign(authConfig.logoutRedirect);
}

/** Leads back to the desktop program's list of servers, which this once doesn't log in to the default one. */
export function gotoServerList(): void {
  const KEY = 'login-dashboard';
  try {
    const settings = JSON.parse(String(qvLocalSetting(KEY) ?? '{}'));
    qvLocalSetting(KEY, JSON.stringify({ ...settings, ignoreDefaultServer: true }));
  } catch (error) {
    console.error('login dashboard settings error', error); // the list itself knows how to save what can't be read
  }
  location.assign('/--vesk-dashboard');
}
