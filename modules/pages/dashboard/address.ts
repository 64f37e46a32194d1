/** The port of a data server that was installed without options. */
const DEFAULT_PORT = '3000';

export const withTrailingSlash = (address: string | undefined): string =>
  !address || address.endsWith('/') ? (address ?? '') : `${address}/`;

export const sameAddress = (one: string | undefined, other: string | undefined): boolean =>
  withTrailingSlash(one) === withTrailingSlash(other);

/** An address that no cache answers. */
export function withVersionParam(address: string, name = 'v'): string {
  const url = new URL(address, location.origin);
  url.searchParams.set(name, String(Date.now()));
  return url.href;
}

/** The address and host name that a user meant, or the address as far as it was completed when it can't be one. */
export function readAddress(typed: string): { readonly address: string; readonly host?: string } {
  const address = /^https?:\/\//i.test(typed) ? typed : `http://${typed}`;
  if (!URL.canParse(address)) return { address };
  const url = new URL(address);
  // The browser writes a blank in a host name as "%20" instead of refusing it.
  if (url.hostname.includes('%')) return { address };
  // The parsed port is also empty when the scheme's own was typed; that one is meant.
  const authority = address.slice(address.indexOf('//') + 2).split(/[/?#]/, 1)[0] ?? '';
  if (/:\d+$/.test(authority)) return { address, host: url.hostname };
  url.port = DEFAULT_PORT;
  return { address: url.href, host: url.hostname };
}
