import { form, needsSection } from './form.ts';
import { autoprint } from './options.ts';

export default form({
  id: 'ziadanka-medirex-ina-cytologia',
  title: 'Žiadanka - Medirex - iná cytológia',
  isDisabled: needsSection(['cyto'], 'dekurz neobsahuje sekciu cyto'),
  options: [autoprint],
});
