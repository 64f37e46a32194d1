import { serverInfo } from '#configs/serverInfo';
import type { ReplicaLogin } from '#libs/replica';
import { getAccessToken, getReplicationToken } from '#services/stored-login';

export const replicaLogin = (): ReplicaLogin => ({ token: getAccessToken(), replicationToken: getReplicationToken() });

/** The address of a replicated database, or nothing when the page has no server that speaks the web's protocol. */
export function remoteAddress(database: string): string | undefined {
  const { href, protocol } = new URL(`_pdb/${encodeURIComponent(database)}`, new URL(serverInfo.endpointUrl, location.href));
  return protocol.startsWith('http') ? href : undefined;
}
