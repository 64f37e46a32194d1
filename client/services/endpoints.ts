import { serverInfo } from '#configs/serverInfo';
import { getAccessToken } from '#services/stored-login';

/** A request that the data server refused, or that never reached it: then without a status. */
export class RequestError extends Error {
  readonly status: number | undefined;

  constructor(message: string, status?: number) {
    super(message);
    this.status = status;
  }
}

export interface Endpoint {
  /** Path below the server's base address. */
  readonly path: string;
}

export const auth: Endpoint = { path: 'api/accounts/' };
/** Every call that needs the login. */
export const apiS: Endpoint = { path: 'api/' };

interface RequestOptions {
  readonly method?: 'GET' | 'POST';
  readonly query?: Readonly<Record<string, string>>;
}

/** Sends a request with the login's token and answers what the server says. */
export async function request<T>({ path }: Endpoint, resource: string, { method = 'GET', query = {} }: RequestOptions = {}): Promise<T> {
  const search = new URLSearchParams(query).toString();
  const token = getAccessToken();
  const response = await fetch(`${serverInfo.endpointUrl}${path}${resource}${search && `?${search}`}`, {
    method,
    headers: token ? { Authorization: token } : {},
  }).catch((error: Error) => {
    throw new RequestError(error.message);
  });
  const answer = await response.json().catch(() => undefined);
  if (!response.ok) throw new RequestError(answer?.error?.message ?? response.statusText, response.status);
  return answer;
}
