import { form, needsSection } from './form.ts';
import { stamp } from './options.ts';

export default form({
  id: 'posudzovaci-nalez-preukaz',
  title: 'Lekársky nález - kompenzácia, preukaz a parkovací preukaz (3 strany)',
  isDisabled: needsSection(['t-posudzovaci-nalez'], 'dekurz neobsahuje posudzovaci nalez'),
  dialog: { allowPresets: true },
  options: [stamp],
  payload: { src: 'posudzovaci-nalez', type: 'preukaz' },
});
