import { authConfig } from '#configs/authConfig';
import { auth, path } from '#services/endpoints';
import { forgetLogin } from '#services/stored-login';

/** Ends the login here and, when it can be reached, on the server. */
export async function endLogin(): Promise<void> {
  try {
    await auth.post(path`logout`);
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
