import { recommendingDoctors } from './collect.ts';
import { form, needsSection } from './form.ts';
import { autoprint, choice, tick } from './options.ts';

const papers = [
  { id: 0, label: 'A4 - tlačí veľkosť A6 (nastavte posun doprava 57)' },
  { id: 2, label: 'A6 (nastavte posun dole -65)' },
];

export default form({
  id: 'recept',
  title: 'Recept',
  isDisabled: needsSection(['r', 'r-ml', 'r-o', 'r-p'], 'dekurz neobsahuje žiadny recept'),
  options: [
    choice('a4', 'Formát papiera', papers, { initial: 0 }),
    tick('pzshide', 'Skry PZS kód'),
    tick('datehide', 'Skry dátum'),
    autoprint,
  ],
  collect: recommendingDoctors,
  payload: { printWindowName: 'recept' },
});
