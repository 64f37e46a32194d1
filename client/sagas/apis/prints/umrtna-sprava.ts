import { form, needsSection } from './form.ts';
import { stamp } from './options.ts';

export default form({
  id: 'umrtna-sprava',
  title: 'Správa o prehliadke mŕtveho tela',
  isDisabled: needsSection(['u-umrtie'], 'dekurz neobsahuje sekciu udalosť úmrtia'),
  options: [stamp],
});
