import { form, needsSection } from './form.ts';
import { autoprint, letterhead, safeBirthNumber } from './options.ts';

export default form({
  id: 'uni-tlacivo',
  title: 'Univerzálne tlačivo',
  isDisabled: needsSection(['tl'], 'dekurz neobsahuje sekciu tl'),
  dialog: { section: ['print', ''], allowPresets: true },
  options: [safeBirthNumber, ...letterhead, autoprint],
  payload: { _dataToHtml: true },
});
