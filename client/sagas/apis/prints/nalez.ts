import { consent } from './collect.ts';
import { form, needsEntry } from './form.ts';
import {
  autoprint,
  choice,
  consentAtEnd,
  hiddenSections,
  letterhead,
  ownHeader,
  safeBirthNumber,
  stamp,
  tick,
  topMargin,
  withoutDiagnoses,
} from './options.ts';

const papers = [
  { id: 1, label: 'A4' },
  { id: 2, label: 'A5 - na výšku' },
  { id: 3, label: 'A5 - na šírku' },
];
const left = { id: 'left', label: 'vľavo' };
const center = { id: 'center', label: 'v strede' };
const right = { id: 'right', label: 'vpravo' };

export default form({
  id: 'nalez',
  title: 'Lekárska správa - nález',
  isDisabled: needsEntry,
  dialog: { allowPresets: true },
  options: [
    consentAtEnd,
    hiddenSections,
    withoutDiagnoses,
    choice('format', 'Formát papiera', papers, { missing: '' }),
    safeBirthNumber,
    ...letterhead,
    tick('tlacTitle', 'Tlač titulku'),
    tick('tlacFooterName', 'Tlač meno lekára v podpise'),
    stamp,
    tick('tlacImages', 'Tlačiť obrázky'),
    tick('tlacLogo', 'Tlač logo'),
    choice('tlacHeaderAlign', 'Zarovnanie hlavičky', [left, center, right], { initial: 'left', sameLine: true }),
    choice('tlacLogoAlign', 'Zarovnanie loga', [left, right], { initial: 'left', sameLine: true }),
    autoprint,
    topMargin,
    ownHeader,
  ],
  collect: consent,
  payload: { _dataToHtml: true },
});
