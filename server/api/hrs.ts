import type { FastifyInstance, FastifyRequest } from 'fastify';
import { notFound, told } from '#errors';
import { recordOf, senderOf } from '#http';
import type { Practice } from '#practice';
import type { Check, Incoming, Stored } from '#records';

// Flags of an entry's state.
const CLOSED = 1;
const CANCELED = 2;

const stateOf = (entry: Stored | undefined) => Number(entry?.state) || 0;

/** Entries of the health record. */
export function hrRoutes(api: FastifyInstance, { records, push }: Practice): void {
  const check =
    ({ grantSave, onlyRunPlugins }: Incoming): Check =>
    (entry, stored) => {
      const { patientId } = entry;
      if (typeof patientId !== 'string' || !records.find('patient', patientId))
        throw told(422, 'Dekurz nemá pacienta', { context: 'session', codes: { patientId: ['presence'] } });
      if (stored && stored.patientId !== patientId) throw told(409, 'Dekurz patrí inému pacientovi', { context: 'session' });
      if (stateOf(stored) & CLOSED && !grantSave) throw told(409, 'Dekurz je uzavretý, zmeny neboli uložené', { context: 'session' });
      if (onlyRunPlugins) return { ...entry, state: stateOf(stored) };
      return stateOf(entry) & CANCELED ? { ...entry, state: CLOSED | CANCELED } : entry;
    };

  /**
   * Closing and cancelling end with a message to all pages: the one that asked waits for it, others that have the entry open
   * leave it.
   */
  function announceEnd(incoming: Incoming, before: Stored | undefined, entry: Stored, spark: string | undefined): void {
    const asked = Number(incoming.state) || 0;
    const type = asked & CANCELED ? 'SAGA_SESSION_CANCELED' : 'SAGA_SESSION_CLOSED';
    const ends = asked & CANCELED ? stateOf(before) !== stateOf(entry) : asked & CLOSED && !(stateOf(before) & CLOSED);
    if (!ends) return;
    const payload = { dataForAfterSave: { session: entry }, wasSilent: Boolean(incoming.silent), emitterSparkId: spark };
    setImmediate(() => push.send(type, payload)); // the answer to the save comes first
  }

  function create(request: FastifyRequest, incoming: Incoming): Stored {
    const sender = senderOf(request);
    const entry = records.create('hr', incoming, sender, check(incoming));
    announceEnd(incoming, undefined, entry, sender.spark);
    return entry;
  }

  api.post('/hrs', async (request) => create(request, recordOf(request.body)));
  api.post<{ Params: { patientId: string } }>('/patients/:patientId/hrs', async (request) => {
    const incoming = recordOf(request.body);
    const { patientId } = request.params;
    if (incoming.patientId && incoming.patientId !== patientId) throw told(409, 'Dekurz patrí inému pacientovi', { context: 'session' });
    return create(request, { ...incoming, patientId });
  });

  /** The entry, if it is this patient's. */
  function entryOf({ patientId, id }: { patientId: string; id: string }): Stored {
    const entry = records.get('hr', id);
    if (entry.patientId !== patientId) throw notFound(id);
    return entry;
  }

  interface One {
    Params: { patientId: string; id: string };
  }
  api.put<One>('/patients/:patientId/hrs/:id', async (request) => {
    const incoming = recordOf(request.body);
    const before = entryOf(request.params);
    const sender = senderOf(request);
    const options = { ...sender, override: incoming.solveConflict === 'override' };
    const entry = records.update('hr', before.id, incoming, options, check(incoming));
    announceEnd(incoming, before, entry, sender.spark);
    return entry;
  });
  api.get<One>('/patients/:patientId/hrs/:id', async ({ params }) => entryOf(params));
  api.get<{ Params: { id: string } }>('/hrs/:id', async ({ params }) => records.get('hr', params.id));

  api.get<{ Params: { patientId: string } }>('/patients/:patientId/hrs', async ({ params: { patientId } }, reply) => {
    records.get('patient', patientId);
    return reply.type('application/json').send(records.listText('hr', 'patientId', patientId));
  });
}
