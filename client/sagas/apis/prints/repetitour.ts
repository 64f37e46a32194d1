import { form, needsSection } from './form.ts';

export default form({
  id: 'repetitour',
  title: 'Repetetur - rozpis opakovaného predpisu',
  isDisabled: needsSection(['r', 'pp'], 'dekurz neobsahuje žiadny recept'),
});
