import { lvTableWithInlineStyles } from 'zavuvavez/lab-results';
import { form, needsSection } from './form.ts';
import { ownHeader, tick } from './options.ts';

const ofResults = needsSection(['b-lv'], 'dekurz neobsahuje sekciu b-lv');

export default form({
  id: 'labvys',
  title: 'Tlač laboratórne výsledky',
  isDisabled: (data, context) => (data.s ? ofResults(data, context) : 'je nutné otvoriť záznam histórie'),
  dialog: { allowPresets: true },
  options: [tick('tlacHlavicka', 'Tlač hlavičku'), tick('tlacPacient', 'Tlač údaje pacienta'), ownHeader],
  collect: async ({ s }) => ({ content: lvTableWithInlineStyles(s?.data ?? {}) }),
});
