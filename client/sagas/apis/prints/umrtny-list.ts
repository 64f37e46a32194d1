import { form, needsSection } from './form.ts';
import { stamp } from './options.ts';

export default form({
  id: 'umrtny-list',
  title: 'Úmrtný list',
  isDisabled: needsSection(['u-umrtie'], 'dekurz neobsahuje sekciu udalosť úmrtia'),
  options: [stamp],
});
