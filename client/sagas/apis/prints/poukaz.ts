import { recommendingDoctors } from './collect.ts';
import { form, needsSection } from './form.ts';
import { autoprint } from './options.ts';

export default form({
  id: 'poukaz',
  title: 'Lekársky poukaz - pomôcka',
  isDisabled: needsSection(['pp'], 'dekurz neobsahuje žiadny poukaz na pomôcku'),
  options: [autoprint],
  collect: recommendingDoctors,
});
