import { textOf } from 'zavuvavez/stored-texts';
import { type Content, doctorBlock, field, h, heading, isOn, patientBlock, report, signature } from './base.ts';
import { codeAndName, records } from './entry.ts';

/** Who gets which of the sheets that the certificate consists of. The first one stays with the record. */
const SHEETS = [
  'pre ošetrujúceho lekára',
  'pre pacienta',
  'pre zamestnávateľa',
  'pre Sociálnu poisťovňu, pri vzniku',
  'pre Sociálnu poisťovňu, pri ukončení',
];

/** The certificate of sick leave. Employers and offices learn neither the diagnosis nor what the doctor has noted for himself. */
export const sickLeave = ({ isEmployed = true } = {}): Promise<void> =>
  report((given, print) => {
    const { patient, entry, doctor, options } = given;
    const diagnoses = (entry?.data?.vd ?? []).map((record) => codeAndName(record).code);
    const sheets = (receiver?: string) =>
      records(entry?.data, 'pn').map(({ record }) => {
        const said = (name: string) => textOf(record, name);
        const outing = (from: string, until: string) => (said(from) || said(until)) && `${said(from)} - ${said(until)}`;
        const isForDoctor = receiver === SHEETS[0];
        return h(
          'section.sheet',
          h('header', doctorBlock(doctor)),
          heading(print),
          Boolean(receiver) && h('h2', `List ${receiver}`),
          field('Číslo potvrdenia', [said('znacka'), said('id')].filter(Boolean).join(' '), 'wide'),
          patientBlock(patient),
          field('Adresa počas pracovnej neschopnosti', said('adresa_pocas_PN'), 'wide'),
          isEmployed && field('Zamestnávateľ', said('for'), 'wide'),
          isForDoctor && field('Diagnóza', diagnoses.join(', '), 'wide'),
          field('Dočasne práceneschopný odo dňa', said('date'), 'wide'),
          field('Začiatok choroby', said('date_zaciatok'), 'wide'),
          field('Vychádzky povolené od', said('vychadzky_datum'), 'wide'),
          field(
            'V čase',
            [outing('vychadzky_od', 'vychadzky_do'), outing('vychadzky_od2', 'vychadzky_do2')].filter(Boolean).join(', '),
            'wide',
          ),
          isForDoctor && field('Poznámka', said('comment'), 'wide'),
          field('Vystavené dňa', said('date_vystavene'), 'wide'),
          signature(given),
        );
      });
    if (!isOn(options.splitPages)) return { parts: sheets() };
    // The printer waits for the next one.
    const parts = SHEETS.map(
      (receiver, index): Content => [
        index > 0 && h('div.__print_wait', `Vložte ${index + 1}. list z ${SHEETS.length}: ${receiver}.`),
        sheets(receiver),
      ],
    );
    return { parts };
  });
