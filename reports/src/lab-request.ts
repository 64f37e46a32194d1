import { formatDate } from 'shared/dates';
import { htmlOf, textOf } from 'zavuvavez/stored-texts';
import { doctorBlock, field, h, isOn, patientBlock, report, signature } from './base.ts';
import { codeAndName, records, rich } from './entry.ts';
import { recommendation } from './prescription.ts';

/** What a laboratory is to find out. Its own form has no other content than that of the others. */
export const labRequest = (): Promise<void> =>
  report((given, { printTitle }) => {
    const { patient, entry, doctor, options } = given;
    const diagnoses = (entry?.data?.vd ?? []).map((record) => codeAndName(record).code);
    const parts = records(entry?.data, 'z-lab').map(({ record }) =>
      h(
        'section.sheet',
        h('header', doctorBlock(doctor)),
        h('h1', printTitle),
        patientBlock(patient, { withPhone: true }),
        field('Diagnóza', diagnoses.join(', '), 'wide'),
        isOn(options.dtodber) && field('Dátum a čas odberu', formatDate(new Date(entry?.time ?? Date.now()), 'DD.MM.YYYY HH:mm'), 'wide'),
        field('Požiadavka', textOf(record, 'code'), 'wide'),
        field('Požadované vyšetrenia', rich(htmlOf(record, 'comment')), 'wide'),
        field('Odporučil', recommendation(record, options.m), 'wide'),
        signature(given),
      ),
    );
    return { parts };
  });
