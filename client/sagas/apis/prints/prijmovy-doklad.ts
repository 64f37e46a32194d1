import { form, needsSection } from './form.ts';
import { autoprint } from './options.ts';

export default form({
  id: 'prijmovy-doklad',
  title: 'Príjmový doklad',
  isDisabled: needsSection(['b-pd'], 'dekurz neobsahuje sekciu Príjmový doklad'),
  options: [autoprint],
});
