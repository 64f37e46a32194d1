import { form, needsSection } from './form.ts';
import { autoprint, background, stamp, yesNo } from './options.ts';

export default form({
  id: 'prikaz-na-prepravu',
  title: 'Príkaz na dopravu osoby zo zdravotných dôvodov',
  isDisabled: needsSection(['t-prikaz-na-prepravu'], 'dekurz neobsahuje príkaz na dopravu osoby zo zdravotných dôvodov'),
  options: [background, yesNo('igaz', 'Tlačivo typu IGAZ 412'), yesNo('horizontal', 'Tlač horizontálne'), autoprint, stamp],
});
