import { form, needsSection } from './form.ts';
import { stamp } from './options.ts';

export default form({
  id: 'posudzovaci-nalez-social',
  title: 'Lekársky nález - posúdenie odkázanosti na sociálnu službu (3 strany)',
  isDisabled: needsSection(['t-posudzovaci-nalez'], 'dekurz neobsahuje posudzovaci nalez'),
  dialog: { allowPresets: true },
  options: [stamp],
  payload: { src: 'posudzovaci-nalez', type: 'social' },
});
