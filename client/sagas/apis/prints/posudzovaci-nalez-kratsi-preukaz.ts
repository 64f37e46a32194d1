import { form, needsSection } from './form.ts';
import { stamp } from './options.ts';

export default form({
  id: 'posudzovaci-nalez-kratsi-preukaz',
  title: 'Lekársky nález - kompenzácia, preukaz a parkovací preukaz (2 strany)',
  isDisabled: needsSection(['t-posudzovaci-nalez'], 'dekurz neobsahuje posudzovaci nalez'),
  dialog: { allowPresets: true },
  options: [stamp],
  payload: { src: 'posudzovaci-nalez-kratsi', type: 'preukaz' },
});
