import { form, needsSection } from './form.ts';
import { autoprint, background, needlePrinter, stamp } from './options.ts';

export default form({
  id: 'preukaz-dpn',
  title: 'Preukaz o trvaní dočasnej PN',
  isDisabled: needsSection(['t-preukaz-trvania-dpn'], 'dekurz neobsahuje sekciu t-preukaz-trvania-dpn: Preukaz o trvaní dočasnej PN'),
  options: [background, autoprint, needlePrinter, stamp],
});
