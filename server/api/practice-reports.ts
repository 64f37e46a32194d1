import type { FastifyInstance } from 'fastify';
import { formatDate, moveDate, startOf } from 'shared/dates';
import { escapeHtml } from 'shared/escape-html';
import type { GridColumn } from 'shared/grid';
import type { PatientRecord } from 'shared/records';
import { textIn } from 'shared/summary/_collectors';
import { told } from '#errors';
import { innerOf, isTrue, listOf, recordOf, senderOf } from '#http';
import { plainText } from '#plain-text';
import type { Practice } from '#practice';
import { sectionsOf } from '#records';
import { runningSickLeaves } from '#sick-leaves';

/** As HTML, which tables show. */
type Row = Readonly<Record<string, string>>;

interface Report {
  readonly label: string;
  readonly fields: Readonly<Record<string, GridColumn & { readonly label: string }>>;
  readonly rows: (practice: Practice) => Promise<readonly Row[]>;
}

const person = { patient: { label: 'Pacient' }, code: { label: 'Kód pacienta' } } as const;
const describe = ({ title, lastName, firstName, code }: PatientRecord) => ({
  patient: escapeHtml([lastName, firstName, title].filter(Boolean).join(' ')),
  code: escapeHtml(code ?? ''),
});

const sickLeaves: Report = {
  label: 'Otvorené eDPN za ambulanciu',
  fields: { ...person, number: { label: 'Číslo eDPN' }, until: { label: 'Najbližšia kontrola' } },
  async rows(practice) {
    const leaves = await runningSickLeaves(practice);
    return leaves
      .toSorted((one, other) => (one.until ?? 0) - (other.until ?? 0))
      .map(({ patientId, number, until }) => ({
        ...describe((practice.records.find('patient', patientId) ?? {}) as PatientRecord),
        number,
        until: until === undefined ? '' : formatDate(new Date(until), 'DD.MM.YYYY'),
      }));
  },
};

/** Also what nobody has read yet, for as long as the notice board counts it. */
const laboratory: Report = {
  label: 'Laboratórne výsledky za 3 mesiace',
  fields: {
    time: { label: 'Dátum' },
    ...person,
    test: { label: 'Vyšetrenie' },
    value: { label: 'Hodnota' },
    state: { label: 'Norma' },
    unread: { label: 'Neprečítané' },
  },
  async rows({ db }) {
    const list = {
      from: 'hr',
      columns: `record ->> 'time' AS time, record -> '$.data.lv' AS results, record -> '$.data.b-lv' AS heads, (SELECT record FROM patient WHERE id = patientId) AS patient`,
      where: `record -> '$.data.lv' IS NOT NULL AND record ->> 'type' NOT LIKE '%:del' AND record ->> 'time' >= ?`,
      order: `record ->> 'time' DESC`,
    };
    const rows: Row[] = [];
    const from = moveDate(startOf(new Date(), 'd'), -3, 'M').toISOString();
    for await (const entries of db.slices<{ time: string; results: string; heads: string | null; patient: string | null }>(list, from))
      for (const { time, results, heads, patient } of entries) {
        const isUnread = sectionsOf(JSON.parse(heads ?? '[]')).some(({ props }) => (props?.priority ?? null) !== null);
        for (const section of sectionsOf(JSON.parse(results))) {
          const rank = textIn(section, 'rank');
          rows.push({
            time: formatDate(new Date(time), 'DD.MM.YYYY'),
            ...describe(JSON.parse(patient ?? '{}')),
            test: textIn(section, 'id'),
            value: textIn(section, 'value'),
            state: rank.startsWith('+') ? 'nad normou' : rank ? 'pod normou' : '',
            unread: isUnread ? 'áno' : '',
          });
        }
      }
    return rows;
  },
};

const reports: Readonly<Record<string, Report>> = { edpn: sickLeaves, lv: laboratory };

async function spreadsheet({ label, fields }: Report, rows: readonly Row[]): Promise<Buffer> {
  const { utils, write } = await import('@e965/xlsx');
  const columns = Object.entries(fields);
  const cells = rows.map((row) => columns.map(([name]) => plainText(row[name] ?? '')));
  const sheet = utils.aoa_to_sheet([columns.map(([, column]) => column.label), ...cells]);
  return write(utils.book_new(sheet, label.slice(0, 31)), { type: 'buffer', bookType: 'xlsx' });
}

/** Overviews of the whole practice. Whoever asks for one gets it as a message, as a spreadsheet and, if he wants, as a table to look at. */
export function practiceReports(api: FastifyInstance, practice: Practice): void {
  api.post('/dashboard/xlsx-report', async (request) => {
    const { reports: names, options } = innerOf(recordOf(request.body).setup);
    const { sendData, autoOpen } = innerOf(options);
    const { spark } = senderOf(request);
    const wanted = listOf(names).map((name) => ({ name, report: Object.hasOwn(reports, name) ? reports[name] : undefined }));
    if (!wanted.some(({ report }) => report)) throw told(404, 'Taký prehľad server nepozná.');
    for (const { name, report } of wanted) {
      if (!report) continue;
      const data = await report.rows(practice);
      const fileName = `${name}-${formatDate(new Date(), 'YYYY-MM-DD')}.xlsx`;
      const file = await practice.attachments.storeTemporary({ name: fileName, content: await spreadsheet(report, data) });
      const { label, fields } = report;
      const message = {
        id: `report|${name}`,
        text: `${label}: ${data.length}`,
        severity: 1,
        download: { fn: file.name, fnUrl: file.path },
        ...(isTrue(sendData) && { grid: { data, def: { label, fields } } }),
        autoOpen: isTrue(autoOpen),
        configId: 'msgConfigReport',
        configDefault: { mode: 'grid' },
      };
      practice.push.send('MESSAGE', message, ({ id }) => id === spark);
    }
    return {};
  });
}
