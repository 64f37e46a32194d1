import { vvTypes } from '../cs/entries.ts';
import { codeIn, sectionsOf, validator } from './validator.ts';

const LEAVE_MISSING =
  'chýbajú dodatočné sekcie: <strong>PN</strong>, <strong>OČR</strong>, prípadne sekcia <strong>TDPN - Preukaz o trvaní dočasnej PN</strong>. musia sa nachádzať pred výkonom.';

/** Procedures that the social insurance pays stand behind the notice of sick leave that they belong to. */
export default validator('validateVvSoc', ({ helper }) =>
  sectionsOf(helper, 'vv').flatMap((section) => {
    const code = codeIn(section);
    if (!code || section.getPropertyFromField('type', 'id') !== vvTypes.soc) return [];
    const [reason, notice, care, certificate] = ['od', 'pn', 'ocr', 't-preukaz-trvania-dpn'].map(
      (each) => helper.findBefore(each, section) || undefined,
    );
    const requested = reason ? reason.getPropertyValueFromField('datumVyziadania') : notice?.getPropertyValueFromField('vyziadane_datum');
    const hasLeave = Boolean(notice || care || certificate);
    if (code.split('.').at(-1) === 'PZAK') return requested || hasLeave ? [] : [LEAVE_MISSING];
    if (!hasLeave) return [LEAVE_MISSING];
    return notice && requested && code === '71.DPN'
      ? ['K zadanému Kódu výkonu 71 a Skratke výkonu DPN nemá byť zadaný Dátum vyžiadania a má byť zadané číslo DPN.']
      : [];
  }),
);
