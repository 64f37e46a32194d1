/** The data server of this page, filled once when the page starts: another server means another page load. */
export const serverInfo = {
  /** Base address, always ending in "/"; that alone is the page's own origin. */
  endpointUrl: '/',
  /** User name of the login, or empty. */
  username: '',
};
