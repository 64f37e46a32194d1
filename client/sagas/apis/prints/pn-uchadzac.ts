import { form, needsSection } from './form.ts';
import { narrowLines, needlePrinter, stamp } from './options.ts';

export default form({
  id: 'pn-uchadzac',
  title: 'Potvrdenie o dočasnej PN uchádzača o zamestnanie',
  isDisabled: needsSection(['pn'], 'dekurz neobsahuje sekciu pn: PN'),
  options: [narrowLines, needlePrinter, stamp],
});
