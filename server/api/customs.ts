import type { FastifyInstance } from 'fastify';
import type { MdSagaState, PageState } from 'shared/md';
import { ApiError, told } from '#errors';
import { recordOf, senderOf, sessionOf } from '#http';
import type { Practice } from '#practice';
import { WAITING_ROOM } from '#replication/access';

const text = (value: unknown) => (typeof value === 'string' && value ? value : undefined);
const inner = (value: unknown) => (typeof value === 'object' && value !== null ? (value as Readonly<Record<string, unknown>>) : {});

const TARGETS: Readonly<Record<string, string>> = {
  SER_SWITCH_CURRENT_PATIENT: 'targetSessionStoreKey',
  SER_SWITCH_CURRENT_SESSION: 'sessionId',
};

const JOURNAL_DAYS = 90;

export function customRoutes(api: FastifyInstance, { db, push, counters }: Practice): void {
  const pages = new Map<string, PageState>();
  push.onClose(({ id }) => pages.delete(id));

  /** A page announces each of its steps, and learns what the others hold. */
  api.post('/customs/dispatch', async (request): Promise<{ mdSagaState: MdSagaState }> => {
    const { action, ctx } = recordOf(request.body);
    const { type, payload } = inner(action);
    const { spark } = senderOf(request);
    const { account } = sessionOf(request);
    if (spark && push.connection(spark)?.session.account.id === account.id) {
      if (type === 'PATIENT_UNLOADED' || type === 'UI_LOGOUT') pages.delete(spark);
      else {
        const { patientId, sessionId, mode, identity } = inner(ctx);
        // Switching names the entry that comes, the context still the one that goes.
        const { [TARGETS[String(type)] ?? '']: target = sessionId } = inner(payload);
        pages.set(spark, {
          user: account.userName,
          patientId: text(patientId),
          sessionId: text(target),
          mode: text(mode),
          identity: text(identity),
        });
      }
    }
    return { mdSagaState: Object.fromEntries(pages) };
  });

  /** The safety net: what a page did in moments in which something might get lost. */
  db.run('DELETE FROM journal WHERE time < ?', Date.now() - JOURNAL_DAYS * 24 * 3600 * 1000);
  api.post('/customs/safe-net', async (request) => {
    const { mainAction, data, ref } = recordOf(request.body);
    const { id, eventId } = inner(ref);
    db.run(
      'INSERT INTO journal (time, userName, action, event, ref, data) VALUES (?, ?, ?, ?, ?, ?)',
      Date.now(),
      sessionOf(request).account.userName,
      String(mainAction),
      text(eventId) ?? null,
      text(id) ?? null,
      JSON.stringify(data ?? null),
    );
    return {};
  });

  /** Takes the next ticket number of a waiting room; `op` sets the last one taken. */
  api.get<{ Querystring: { dbName?: unknown; id?: unknown; op?: unknown } }>(
    '/customs/incremental-counter',
    async ({ query: { dbName, id, op } }) => {
      if (dbName !== WAITING_ROOM || !/^stackNumber_./.test(String(id))) throw told(400, 'Taký číselník na serveri nie je.');
      const set = op === undefined || op === '' ? undefined : Number(op);
      if (set !== undefined && !(Number.isInteger(set) && set >= 0)) throw new ApiError(400, 'The number can not be set.');
      return counters.next(String(id), set);
    },
  );
}
