import { formatDate } from 'shared/dates';
import { h, insurerThen, isOn, patientBlock, report, signature } from './base.ts';
import { consent } from './consent.ts';
import { pick, sections } from './entry.ts';
import { codesOf } from './hidden-sections.ts';

const DIAGNOSES = ['vd', 'td'];

/** The entry as it stands. */
await report((given) => {
  const { patient, entry, options } = given;
  const hidden = codesOf(options.hideSekcie);
  const isShown = (code: string) => !hidden.has(code) && !(isOn(options.skryDiagnozy) && DIAGNOSES.includes(code));
  const transcript = h(
    'article.sheet.letter',
    patientBlock(patient, { isSafe: isOn(options.safeRC), withPhone: isOn(options.tlacTel), paidBy: insurerThen(given) }),
    isOn(options.tlacDatum) && Boolean(entry?.time) && h('h2', formatDate(new Date(entry?.time ?? ''), 'DD.MM.YYYY HH:mm')),
    h('div.entry', sections(pick(entry?.data, isShown))),
    signature(given),
  );
  return { parts: [transcript, consent(given)] };
});
