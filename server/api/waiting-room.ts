import type { FastifyInstance } from 'fastify';
import { isValidDate, moveDate, parseDate } from 'shared/dates';
import type { DekurzSectionRecord } from 'shared/entry-json';
import type { PatientRecord } from 'shared/records';
import { chosen, textIn } from 'shared/summary/_collectors';
import { told } from '#errors';
import { isTrue, listOf, recordOf, textOf } from '#http';
import type { Practice } from '#practice';
import { sectionsOf } from '#records';

interface Period {
  readonly Querystring: { readonly dateFrom?: unknown; readonly dateTo?: unknown; readonly patientData?: unknown };
}

function dayOf(given: unknown): Date {
  const date = parseDate(textOf(given) ?? '', 'YYYY-MM-DD');
  if (!date) throw told(400, 'Chýba obdobie.');
  return date;
}

const timeIn = (section: DekurzSectionRecord, field: string) => {
  const date = new Date(String(chosen(section, field) ?? ''));
  return isValidDate(date) ? date.getTime() : undefined;
};

/** What waiting rooms ask beside their own documents. */
export function waitingRoomRoutes(api: FastifyInstance, { db, push, records }: Practice): void {
  /** Electronic sick leaves that go on, and whose next check-up is in a period. */
  api.get<Period>('/hrs/edpn-get-active', async ({ query: { dateFrom, dateTo, patientData } }) => {
    const [from, end] = [dayOf(dateFrom).getTime(), moveDate(dayOf(dateTo), 1, 'd').getTime()];
    const list = {
      from: 'hr',
      columns: `patientId, record -> '$.data.edpn' AS notices`,
      where: `record -> '$.data.edpn' IS NOT NULL AND record ->> 'type' NOT LIKE '%:del'`,
      order: `record ->> 'time'`,
    };
    /** By the number of the notice, which only a service gives: what was written last counts. */
    const leaves = new Map<string, { patientId: string; until?: number | undefined; isOver: boolean }>();
    for await (const rows of db.slices<{ patientId: string; notices: string }>(list))
      for (const { patientId, notices } of rows)
        for (const section of sectionsOf(JSON.parse(notices))) {
          const id = `${patientId} ${textIn(section, 'idDpn')}`;
          const until = timeIn(section, 'trvanieDpn') ?? leaves.get(id)?.until;
          leaves.set(id, { patientId, until, isOver: timeIn(section, 'praceschopnyOd') !== undefined });
        }
    return [...leaves.values()].flatMap(({ patientId, until, isOver }) => {
      if (isOver || until === undefined || until < from || until >= end) return [];
      const { title, firstName, lastName, birthDate } = (records.find('patient', patientId) ?? {}) as PatientRecord;
      return [
        {
          patientId,
          trvanieDpn: new Date(until).toISOString(),
          ...(isTrue(patientData) && { patientData: { title, firstName, lastName, birthDate } }),
        },
      ];
    });
  });

  /** All computers that show one of these waiting rooms fetch it anew. */
  api.post('/stacks/resync-stack', async (request) => {
    push.send('SAGA_STACK_SYNC', { noDialog: true, resyncStacks: listOf(recordOf(request.body).stackIds) });
    return {};
  });
}
