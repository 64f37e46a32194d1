import type { HrDocument } from 'shared/records';
import { LISTS, rowsOf } from 'zavuvavez/patient-lists';
import { day, generalReport, h, heading, patientBlock, withoutCode } from './base.ts';

await generalReport(({ patient, options }, print) => {
  const entries = (options.sessions ?? []) as readonly HrDocument[];
  const lists = LISTS.map((list) => ({ ...list, rows: rowsOf(entries, list) })).filter(({ rows }) => rows.length > 0);
  const tables = lists.map(({ label, rows }) => [
    h('h2', `${label} (${rows.length})`),
    h(
      'table.values.booked',
      h(
        'tbody',
        rows.map(({ time, name, details, doctor }) =>
          h(
            'tr',
            [day(time), name, details, withoutCode(doctor)].map((cell) => h('td', cell)),
          ),
        ),
      ),
    ),
  ]);
  return {
    parts: h(
      'section.sheet',
      heading(print),
      patientBlock(patient, { withPhone: true }),
      tables.length > 0 ? tables : h('p', 'Žiadne údaje.'),
    ),
  };
});
