import type { DekurzJSON, DekurzSectionRecord } from 'shared/entry-json';
import { lastBefore, textOf } from 'zavuvavez/stored-texts';
import { A4, A5, doctorBlock, field, h, heading, isOn, nameAndNumber, patientBlock, report, signature } from './base.ts';
import { consent, records, rich, rows, sections } from './entry.ts';

/**
 * Forms for who treats the patient or pays for it. Employers, offices and the police have no right to his diagnoses, and some
 * forms have a field of their own for what they tell.
 */
const WITH_DIAGNOSIS = new Set(
  `z-histologicky-material z-biopticky-material z-ultrazvukove-vysetrenie z-rtg z-ct-vysetrenie z-mr-vysetrenie
  z-bakteriologicke-vysetrenie z-radiofarmakom-vysetrenie oku entev ados potrat uraz t-hypertenzia t-stratifikacia-cmp
  t-poskytnutie-vykonu t-preukaz-trvania-dpn`.split(/\s+/),
);

/** What patients declare themselves, in sections that also hold what the doctor certifies. Each is a paper of its own. */
const DECLARED: Readonly<Record<string, readonly string[]>> = {
  't-sposobilost-vodica': `ziadana_skupina drzitel_opravnenia_skupiny vodic_skupiny zdravotny_stav choroby lieky alkohol_pouzivanie
    akohol_pravidelne navykove_latky_pouzivanie navykove_latky_pravidelne navykove_latky`.split(/\s+/),
  't-drzanie-zbrane': ['ochorenia', 'lieky'],
};

/** What one form shows of a section. A vaccination stands right before its vaccine; that of the next one isn't its own. */
function contentOf(data: DekurzJSON | undefined, code: string, record: DekurzSectionRecord, isDeclaration: boolean): DekurzJSON {
  const declared = DECLARED[code] ?? [];
  const value = Object.fromEntries(Object.entries(record.value).filter(([name]) => declared.includes(name) === isDeclaration));
  const next = code === 'oc' ? records(data, 'oc', 'ol').find((each) => each.record.order > record.order) : undefined;
  return { [code]: [{ ...record, value }], ...(next?.code === 'ol' && { ol: [next.record] }) };
}

/**
 * A form that shows what one kind of section holds: who writes about whom, a table of labels and values, and the room for
 * stamp and signature. Each section is a form of its own, on a sheet of its own.
 */
const draw = (codes: readonly string[], isDeclaration: boolean): Promise<void> =>
  report((given, print) => {
    const { patient, entry, doctor, options } = given;
    const isAnonymous = isOn(options.odosielatel);
    const sheets = records(entry?.data, ...codes).map(({ code, record }) => {
      const diagnosis = lastBefore(entry?.data?.vd, record) ?? entry?.data?.vd?.[0];
      return h(
        'section.sheet',
        h('header', options.pracovisko ? rich(options.pracovisko) : !isAnonymous && !isDeclaration && doctorBlock(doctor)),
        heading(print),
        Boolean(options.adresat) && field('Adresát', rich(options.adresat), 'wide'),
        patientBlock(patient),
        WITH_DIAGNOSIS.has(code) && field('Diagnóza', textOf(diagnosis, 'id'), 'wide'),
        h('table.values', h('tbody', sections(contentOf(entry?.data, code, record, isDeclaration)).flatMap(rows))),
        isDeclaration
          ? signature(given, { withName: false, caption: 'podpis pacienta' })
          : signature(given, { withDate: !isAnonymous, withName: !isAnonymous }),
      );
    });
    return { paper: options.pageFormat === 'A5' ? A5 : A4, footer: nameAndNumber(patient), parts: [sheets, consent(given)] };
  });

export const form = (...codes: readonly string[]): Promise<void> => draw(codes, false);
/** What the patient declares of himself, and signs. */
export const declaration = (code: string): Promise<void> => draw([code], true);
