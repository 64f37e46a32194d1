import { form, needsSection } from './form.ts';
import { autoprint } from './options.ts';

const requests = ['z-lab', 'z-bakteriologicke-vysetrenie', 'z-biopticky-material', 'z-histologicky-material'];

export default form({
  id: 'stitok-lab',
  title: 'Štítok na skúmavku',
  isDisabled: needsSection(requests, 'dekurz neobsahuje žiadnu žiadanku'),
  options: [autoprint],
});
