import { form, needsSection } from './form.ts';
import { autoprint, stamp } from './options.ts';

export default form({
  id: 'poskytovanie-osetrovatelskej-starostlivosti',
  title: 'Návrh na poskytovanie ošetrovateľskej starostlivosti (ADOS)',
  isDisabled: needsSection(['ados'], 'dekurz neobsahuje sekciu Poskytovanie ošetrovateľskej starostlivosti'),
  options: [stamp, autoprint],
});
