import { textOf } from 'zavuvavez/stored-texts';
import { type Content, doctorBlock, field, h, heading, isOn, patientBlock, report, signature } from './base.ts';
import { codeAndName, records } from './entry.ts';

const SHEETS = 5;

/** The certificate of sick leave. An employer doesn't learn the diagnosis. */
export const sickLeave = ({ isForEmployer = false } = {}): Promise<void> =>
  report((given, print) => {
    const { patient, entry, doctor, options } = given;
    const diagnoses = (entry?.data?.vd ?? []).map((record) => codeAndName(record).code);
    const sheets = records(entry?.data, 'pn').map(({ record }) => {
      const said = (name: string) => textOf(record, name);
      const outing = (from: string, until: string) => (said(from) || said(until)) && `${said(from)} - ${said(until)}`;
      return h(
        `section.sheet${isOn(options.ineRiadovanie) ? '.dense' : ''}`,
        h('header', doctorBlock(doctor)),
        heading(print),
        field('Číslo potvrdenia', [said('znacka'), said('id')].filter(Boolean).join(' '), 'wide'),
        patientBlock(patient),
        field('Adresa počas pracovnej neschopnosti', said('adresa_pocas_PN'), 'wide'),
        field('Zamestnávateľ', said('for'), 'wide'),
        !isForEmployer && field('Diagnóza', diagnoses.join(', '), 'wide'),
        field('Dočasne práceneschopný odo dňa', said('date'), 'wide'),
        field('Začiatok choroby', said('date_zaciatok'), 'wide'),
        field('Vychádzky povolené od', said('vychadzky_datum'), 'wide'),
        field(
          'V čase',
          [outing('vychadzky_od', 'vychadzky_do'), outing('vychadzky_od2', 'vychadzky_do2')].filter(Boolean).join(', '),
          'wide',
        ),
        field('Poznámka', said('comment'), 'wide'),
        field('Vystavené dňa', said('date_vystavene'), 'wide'),
        signature(given),
      );
    });
    if (!isOn(options.splitPages)) return { parts: sheets };
    // The same on each of the sheets that the form consists of; the printer waits for the next one.
    const copies = Array.from(
      { length: SHEETS },
      (_, index): Content => [
        index > 0 && h('div.__print_wait', `Vložte ${index + 1}. list z ${SHEETS}.`),
        sheets.map((sheet) => sheet.cloneNode(true)),
      ],
    );
    return { parts: copies };
  });
