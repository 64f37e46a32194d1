import type { FastifyInstance } from 'fastify';
import type { LoginAnswer } from 'shared/md';
import { told } from '#errors';
import { sessionOf } from '#http';
import type { Practice } from '#practice';
import { replicationToken } from '#replication/access';

const LOOPBACK = /^(127\.|::1$|::ffff:127\.)/;

/** Whether a page of this origin comes from this machine. Requests of programs name no origin. */
const isLocalOrigin = (origin: string | undefined): boolean =>
  !origin || (URL.canParse(origin) && /^(localhost|.+\.localhost|127\.[0-9.]+|\[::1\])$/.test(new URL(origin).hostname));

export function accountRoutes(api: FastifyInstance, { accounts, db, push }: Practice): void {
  api.post<{ Body: { username?: unknown; password?: unknown } | undefined }>(
    '/accounts/login',
    { config: { login: 'none' } },
    async ({ body, ip, headers }): Promise<LoginAnswer> => {
      const { username, password } = body ?? {};
      if (typeof username !== 'string' || typeof password !== 'string') throw told(400, 'Zadajte užívateľa a heslo.');
      const thisMachine = LOOPBACK.test(ip) && isLocalOrigin(headers.origin);
      const { token, ttl, account } = await accounts.login(username.trim(), password, { address: ip, thisMachine });
      return { id: token, ttl, ui: true, userId: account.id, replicationToken: replicationToken(db) };
    },
  );

  api.post('/accounts/logout', async (request) => {
    const session = sessionOf(request);
    accounts.logout(session);
    push.end(session);
    return {};
  });
}
