import type { FastifyInstance } from 'fastify';
import type { Practice } from '#practice';

// What pages tell about themselves; these frames ask for nothing.
const NOTICES = new Set([
  'LOGIN_INFO',
  'LOGIN_INFO_OPEN',
  'UI_PATIENT_ACTIVATED',
  'UI_DOC_CHANGE',
  'UI_DOC_CHANGE_BULK',
  'UI_IDENTITY_CHANGE',
]);

/** Requests to services outside the practice come over the push channel, and are answered there. */
export function outsideServices(_api: FastifyInstance, { push, outbox }: Practice): void {
  push.onFrame(({ msg, payload, identity }, from) => {
    if (NOTICES.has(msg)) return;
    outbox(msg, { payload, identity, user: from.session.account.userName });
    const text = 'Požiadavka neodišla: k tomuto serveru nie sú pripojené služby mimo ambulancie.';
    push.send('MESSAGE', { id: `outside|${msg}`, text, severity: 5, autoremove: 15_000 }, ({ id }) => id === from.id);
  });
}
