import multipart from '@fastify/multipart';
import type { FastifyInstance, FastifyRequest } from 'fastify';
import { ApiError } from '#errors';
import { findSent, type Outbox, type SentFile } from '#outbox';

interface Surroundings {
  readonly outbox: Outbox;
  /** Where the outbox keeps its files. */
  readonly outboxFolder: string;
}

/** A page as the maker's site would show it; `text` is HTML. */
const page = (title: string, text: string) =>
  `<!doctype html><html lang="sk"><meta charset="utf-8"><title>${title}</title><style>body{font:16px/24px Roboto,sans-serif;margin:48px auto;max-width:640px;padding:0 24px}h1{font-size:24px}</style><h1>${title}</h1>${text}</html>`;

const HELP_CENTRE = page(
  'Centrum pomoci',
  '<p>Služba podpory nie je k tomuto serveru pripojená. Čo sa jej z programu pošle, zostáva medzi odchádzajúcimi správami v priečinku s údajmi servera.</p>',
);

/** Web pages that the user happens to open may not write here; programs name no origin. */
function needProgram({ headers }: FastifyRequest): void {
  if (headers.origin) throw new ApiError(403, 'Only programs send tickets.');
  if (!headers.authorization?.startsWith('Basic ')) throw new ApiError(401, 'A ticket needs the key of the helpdesk.');
}

/** The help desk keeps what it is sent in the outbox: each ticket, and its files beside it. */
async function helpdesk(desk: FastifyInstance, { outbox, outboxFolder }: Surroundings): Promise<void> {
  await desk.register(multipart, { limits: { fileSize: 100_000_000, files: 4, parts: 50 } });
  desk.get('/', async (_, reply) => reply.type('text/html; charset=utf-8').send(HELP_CENTRE));

  desk.post('/api/v2/tickets', { onRequest: async (request) => needProgram(request) }, async (request, reply) => {
    const fields: Record<string, string | string[]> = {};
    const files: SentFile[] = [];
    for await (const part of request.parts()) {
      const list = part.fieldname.endsWith('[]') ? part.fieldname.slice(0, -2) : undefined;
      if (part.type === 'file') files.push({ name: part.filename, content: await part.toBuffer() });
      else if (list) fields[list] = [...(fields[list] ?? []), String(part.value)];
      else fields[part.fieldname] = String(part.value);
    }
    const missing = ['email', 'subject', 'description', 'status', 'priority'].filter((name) => !fields[name]);
    if (missing.length > 0) return reply.code(400).send({ errors: missing.map((field) => ({ field, code: 'missing_field' })) });
    const id = outbox('ticket', fields, files);
    return reply
      .code(201)
      .header('location', `${request.protocol}://${request.host}${request.url}/${id}`)
      .send({ id, ...fields });
  });

  desk.get<{ Params: { id: string } }>('/api/v2/tickets/:id', async ({ params: { id } }) => {
    const ticket = findSent(outboxFolder, 'ticket', id);
    if (!ticket) throw new ApiError(404, 'There is no such ticket.');
    return ticket;
  });
}

/** The maker's services that desktop programs turn to, as long as none is connected. They are outside `api/` and need no login. */
export function serveMaker(app: FastifyInstance, surroundings: Surroundings): void {
  app.register((desk) => helpdesk(desk, surroundings), { prefix: '/helpdesk' });
}
