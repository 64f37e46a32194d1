import { form, needsSection } from './form.ts';
import { narrowLines, needlePrinter, stamp } from './options.ts';

export default form({
  id: 'pn-s-pozadim',
  title: 'Potvrdenie o dočasnej PN s pozadim pre zamestnavateľa - Sociálna poisťovňa',
  isDisabled: needsSection(['pn'], 'dekurz neobsahuje sekciu pn: PN'),
  options: [narrowLines, needlePrinter, stamp],
  payload: { _dataToHtml: true, background: 1 },
});
