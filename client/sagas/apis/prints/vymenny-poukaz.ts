import { form, needsSection } from './form.ts';
import { autoprint, background, choice, needlePrinter, stamp, yesNo } from './options.ts';

const papers = [
  { id: 0, label: 'A4 - tlačí veľkosť A6 (nastavte posun doprava 57)' },
  { id: 1, label: 'A4 - na celú stranu (nastavte tlač pozadia Áno)' },
  { id: 2, label: 'A6 - (nastavte posun dole -65)' },
  { id: 3, label: 'A5 - na šírku (nastavte tlač pozadia Áno)' },
];

export default form({
  id: 'vymenny-list-poukaz',
  title: 'Výmenný list - poukaz',
  isDisabled: needsSection(['vl'], 'dekurz neobsahuje sekciu vl'),
  dialog: { section: ['print', ''], allowPresets: true },
  options: [
    yesNo('skrydg', 'Skry diagnózy'),
    yesNo('igaz', 'Tlačivo typu IGAZ 202'),
    choice('a4', 'Formát papiera', papers, { initial: 0 }),
    yesNo('bigFont', 'Tlač väčším písmom'),
    background,
    stamp,
    needlePrinter,
    autoprint,
  ],
  payload: { src: 'vymenny-poukaz', isPoukaz: true, onlyfirstdg: 0 },
});
