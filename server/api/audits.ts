import type { FastifyInstance } from 'fastify';
import { moveDate } from 'shared/dates';
import { told } from '#errors';
import { identityOf, listOf, recordOf, textOf } from '#http';
import type { Practice } from '#practice';

interface Log {
  Querystring: { patientId?: unknown; type?: unknown };
}

const MOST = 5000;

/** The log of what was sent to patients. */
export function auditRoutes(api: FastifyInstance, { accounts, db, records }: Practice): void {
  const read = (sql: string, ...values: string[]) =>
    db
      .all<{ record: string }>(`SELECT record FROM audit WHERE ${sql} ORDER BY time DESC LIMIT ${MOST}`, ...values)
      .map(({ record }) => JSON.parse(record));

  api.get<Log>('/audits/patient-log', async ({ query: { patientId, type } }) => {
    const { id } = records.get('patient', textOf(patientId) ?? '');
    const types = (textOf(type) ?? '').split(',').filter(Boolean);
    return read('patientId = ?', id).filter((item) => types.length === 0 || types.includes(item.type));
  });

  api.post('/audits/query', async (request) => {
    const { dateFrom, dateUntil, patientId, tel, email } = recordOf(request.body);
    // Everybody sees what went to a patient whom he treats; the whole log is for administrators.
    if (!textOf(patientId) && !identityOf(accounts, request).identity.roles.includes('admin'))
      throw told(403, 'Na túto akciu potrebujete oprávnenie správcu.');
    const from = textOf(dateFrom) ? new Date(String(dateFrom)) : new Date(0);
    const until = textOf(dateUntil) ? moveDate(new Date(String(dateUntil)), 1, 'd') : moveDate(new Date(), 1, 'd');
    if (Number.isNaN(from.getTime()) || Number.isNaN(until.getTime())) throw told(400, 'Chýba obdobie, ktoré sa má prehľadať.');
    const addressees = [...listOf(tel), ...listOf(email)];
    return read('time >= ? AND time < ?', from.toISOString(), until.toISOString())
      .filter((item) => !textOf(patientId) || item.patientId === patientId)
      .filter(({ data }) => addressees.length === 0 || addressees.includes(data?.to))
      .map((item) => ({ ...item, patient: item.patientId ? records.find('patient', item.patientId) : undefined }));
  });
}
