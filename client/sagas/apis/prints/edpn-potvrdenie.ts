import { form, needsSection } from './form.ts';
import { stamp } from './options.ts';

export default form({
  id: 'edpn-potvrdenie',
  title: 'Potvrdenie o eDPN',
  isDisabled: needsSection(['edpn'], 'dekurz neobsahuje sekciu edpn'),
  dialog: { allowPresets: true },
  options: [stamp],
});
