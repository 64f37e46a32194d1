import { consent } from './collect.ts';
import { form, needsEntry } from './form.ts';
import { autoprint, consentAtEnd, hiddenSections, safeBirthNumber, stamp, tick, withoutDiagnoses } from './options.ts';

export default form({
  id: 'opis',
  title: 'Opis - Tlač celý dekurz',
  isDisabled: needsEntry,
  dialog: { allowPresets: true },
  options: [
    consentAtEnd,
    withoutDiagnoses,
    safeBirthNumber,
    tick('tlacDatum', 'Tlač dátum a čas'),
    tick('tlacTel', 'Tlač tel. čísla'),
    stamp,
    hiddenSections,
    autoprint,
  ],
  collect: consent,
  payload: { _dataToHtml: true },
});
