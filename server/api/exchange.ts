import type { FastifyInstance } from 'fastify';
import { told } from '#errors';
import { innerOf, recordOf } from '#http';
import type { Practice } from '#practice';

/** Online booking, for pages that were built without the address of an exchange service. */
export function exchangeRoutes(api: FastifyInstance, { bookings }: Practice): void {
  api.get('/kb/exchange/lekar/:code', async () => bookings?.types() ?? { obj: [] });

  api.get<{ Querystring: { obj?: unknown; date?: unknown } }>('/kb/exchange/cal', async ({ query: { obj, date } }) => {
    const day = new Date(String(date ?? ''));
    if (Number.isNaN(day.getTime())) throw told(400, 'Dátum sa nedá prečítať.');
    return bookings?.slots(obj, day) ?? { available: {}, next: false };
  });

  api.post('/kb/exchange', async (request, reply) => {
    if (!bookings) throw told(501, 'K tomuto serveru nie je pripojené objednávanie cez internet.');
    const { id, slots } = innerOf(recordOf(request.body)._reservation);
    if (!Array.isArray(slots) || slots.length === 0) throw told(400, 'Rezervácia nemá žiadny termín.');
    const wrong = bookings.book(id, slots.map(innerOf));
    if (wrong.length === 0) return {};
    return reply.code(410).send({ wrong });
  });
}
