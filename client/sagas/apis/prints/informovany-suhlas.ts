import { form, needsSection } from './form.ts';
import { autoprint, stamp } from './options.ts';

export default form({
  id: 'informovany-suhlas',
  title: 'Informovaný súhlas',
  isDisabled: needsSection(['t-informovany-suhlas'], 'dekurz neobsahuje sekciu informovaný súhlas'),
  options: [stamp, autoprint],
});
