import type { FastifyInstance } from 'fastify';
import { told } from '#errors';
import { recordOf, senderOf } from '#http';
import type { Practice } from '#practice';
import type { Check, Stored } from '#records';

export function patientRoutes(api: FastifyInstance, { records }: Practice): void {
  /** A patient is known by his code, mostly the birth number: it must be there, and nobody else may have it. */
  const checkCode: Check = (patient) => {
    const { code } = patient;
    if (typeof code !== 'string' || !code)
      throw told(422, 'Chyba pri ukladaní pacienta', { context: 'patient', codes: { code: ['presence'] } });
    const other = records.patientByCode(code);
    if (other && other.id !== patient.id)
      throw told(422, 'Duplicitný kód pacienta', { context: 'patient', name: 'duplicity=>code-duplicity-dlg', otherId: other.id });
    return patient;
  };

  api.post('/patients', async (request) => records.create('patient', recordOf(request.body), senderOf(request), checkCode));

  api.put<{ Params: { id: string } }>('/patients/:id', async (request) => {
    const patient = recordOf(request.body);
    return records.update(
      'patient',
      request.params.id,
      patient,
      { ...senderOf(request), override: patient.solveConflict === 'override' },
      checkCode,
    );
  });

  api.get<{ Querystring: { code?: unknown } }>('/patients/byCode', async ({ query }): Promise<{ patient?: Stored }> => {
    const patient = records.patientByCode(String(query.code ?? ''));
    return patient ? { patient } : {};
  });

  // Links and lists don't always know whether they name a patient or an entry.
  api.get<{ Params: { id: string } }>('/patients/:id', async ({ params: { id } }) => {
    const entry = records.find('hr', id);
    return entry ? { ...entry, loopbackModel: 'hr' } : { ...records.get('patient', id), loopbackModel: 'patient' };
  });
}
