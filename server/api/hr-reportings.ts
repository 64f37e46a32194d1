import type { FastifyInstance } from 'fastify';
import { told } from '#errors';
import { recordOf, senderOf } from '#http';
import type { Practice } from '#practice';
import type { Check } from '#records';

/** Reporting copies: what of an entry goes to the insurer. */
export function hrReportingRoutes(api: FastifyInstance, { records }: Practice): void {
  const check: Check = (copy, stored) => {
    const entry = typeof copy.originHrId === 'string' ? records.find('hr', copy.originHrId) : undefined;
    if (!entry || entry.patientId !== copy.patientId || (stored && stored.originHrId !== copy.originHrId))
      throw told(409, 'Výkazníctvo nepatrí k tomuto dekurzu', { context: 'reporting' });
    return copy;
  };

  api.post('/hrReportings', async (request) => records.create('reporting', recordOf(request.body), senderOf(request), check));
  api.put<{ Params: { id: string } }>('/hrReportings/:id', async (request) => {
    const incoming = recordOf(request.body);
    return records.update(
      'reporting',
      request.params.id,
      incoming,
      { ...senderOf(request), override: incoming.solveConflict === 'override' },
      check,
    );
  });

  api.get<{ Querystring: { filter?: { where?: { originHrId?: unknown } } } }>('/hrReportings', async ({ query }, reply) => {
    const hrId = query.filter?.where?.originHrId;
    if (typeof hrId !== 'string' || !hrId) throw told(400, 'Chýba dekurz, ktorého výkazníctvo sa hľadá.');
    return reply.type('application/json').send(records.listText('reporting', 'hrId', hrId));
  });
  api.get<{ Params: { patientId: string } }>('/patients/:patientId/hrReportings', async ({ params: { patientId } }, reply) => {
    records.get('patient', patientId);
    return reply.type('application/json').send(records.listText('reporting', 'patientId', patientId));
  });
}
