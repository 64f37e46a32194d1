import { form, needsSection } from './form.ts';
import { narrowLines, needlePrinter, tick } from './options.ts';

export default form({
  id: 'pn',
  title: 'Potvrdenie o dočasnej PN - Sociálna poisťovňa',
  isDisabled: needsSection(['pn'], 'dekurz neobsahuje sekciu pn: PN'),
  options: [narrowLines, tick('splitPages', 'Rozdeľ na 5 papierov', { byId: true }), needlePrinter],
  payload: { _dataToHtml: true },
});
