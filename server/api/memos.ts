import type { FastifyInstance, FastifyRequest } from 'fastify';
import { hrTypes } from 'shared/cs/entries';
import type { DekurzJSON } from 'shared/entry-json';
import { told } from '#errors';
import { documents, innerOf, recordOf, route, senderOf, sessionOf, textOf } from '#http';
import { presentId } from '#merged';
import type { Practice } from '#practice';
import type { StoredEntry } from '#records';
import { withNews } from '#transfer';

/** The one memo that an identity keeps about a patient. */
export function memoRoutes(api: FastifyInstance, { accounts, db, records }: Practice): void {
  function readDescriptor(request: FastifyRequest, descriptor: unknown) {
    const { identity, patientId } = innerOf(descriptor);
    const own = accounts.identities(sessionOf(request).account);
    const [code, patient] = [textOf(identity) ?? '', textOf(patientId) ?? ''];
    if (!Object.hasOwn(own, code)) throw told(403, 'Sumárny dekurz iného lekára nemôžete otvoriť.');
    return { identity: code, patientId: records.get('patient', presentId(db, patient)).id };
  }

  const find = ({ identity, patientId }: { identity: string; patientId: string }): StoredEntry | undefined => {
    const row = db.get<{ record: string }>(
      `SELECT record FROM hr WHERE patientId = ? AND record ->> 'type' = ? AND record ->> 'ownerId' = ?`,
      patientId,
      hrTypes.memo,
      identity,
    );
    return row && JSON.parse(row.record);
  };
  const accept = <T>(record: T) => record;

  route(api, 'GET hrs/memo-get', async (request, reply) => {
    const memo = find(readDescriptor(request, request.query.descriptor));
    return reply.type('application/json').send(JSON.stringify(memo ?? null));
  });
  route(
    api,
    'POST hrs/memo-create',
    async (request) => {
      const { descriptor, doc } = recordOf(request.body);
      const of = readDescriptor(request, descriptor);
      // Pages ask so whenever a memo is opened.
      return db.transaction(() => {
        const stored = find(of);
        if (stored) return stored;
        const memo = { ...recordOf(doc), type: hrTypes.memo, patientId: of.patientId, ownerId: of.identity };
        return records.create('hr', memo, senderOf(request), accept);
      });
    },
    documents,
  );
  route(
    api,
    'POST hrs/memo-update',
    async (request) => {
      const { descriptor, doc } = recordOf(request.body);
      const of = readDescriptor(request, descriptor);
      const memo = find(of);
      if (!memo) throw told(404, 'Sumárny dekurz medzitým niekto zmazal.');
      const { type: _type, patientId: _patientId, ownerId: _ownerId, ...changes } = recordOf(doc);
      const override = changes.solveConflict === 'override';
      // What a colleague has written meanwhile stays, behind the user's own.
      const joined = override && { data: withNews(innerOf(changes.data) as DekurzJSON, innerOf(memo.data) as DekurzJSON) };
      return records.update('hr', memo.id, { ...changes, ...joined }, { ...senderOf(request), override }, accept);
    },
    documents,
  );
  route(api, 'DELETE hrs/memo-delete', async (request) => {
    const memo = find(readDescriptor(request, request.query.descriptor));
    if (memo) records.remove('hr', memo.id, sessionOf(request).account.userName);
    return { deleted: memo ? [memo.id] : [] };
  });
}
