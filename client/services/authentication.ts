import { authConfig } from '#configs/authConfig';
import { auth, path } from '#services/endpoints';
import { forgetLogin } from '#services/stored-login';

/** A server that gives no answer must not keep the user. */
export const LONGEST_FAREWELL = 5000;

/** Ends the login here and, when it can be reached, on the server. */
export async function endLogin(): Promise<void> {
  try {
    await auth.post(path`logout`, undefined, LONGEST_FAREWELL);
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
