import { propOf } from 'zavuvavez/stored-texts';
import { form, needsSection } from './form.ts';
import { autoprint, letterhead, safeBirthNumber } from './options.ts';

export default form({
  id: 'uni-tlacivo',
  title: 'Univerzálne tlačivo',
  isDisabled: needsSection(['tl'], 'dekurz neobsahuje sekciu tl'),
  dialog: { section: ['print', ''], allowPresets: true },
  options: [safeBirthNumber, ...letterhead, autoprint],
  // Whether the stamp stands there is said on the sheet itself.
  collect: async ({ s }) => ({ tlacSign: s?.data?.tl?.some((sheet) => propOf(sheet, 'peciatka', 'propValue')) ? 'x' : '' }),
  payload: { _dataToHtml: true },
});
