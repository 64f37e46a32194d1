import { codeIn, sectionsOf, validator } from './validator.ts';

const MOST_LIKELY = 5;

export default validator('validateVvEmpty', ({ helper }) => {
  const found: string[] = [];
  let isReported = false;
  for (const section of sectionsOf(helper, 'vv')) {
    const [code, name] = [codeIn(section), section.getValueFromField('id')?.trim()];
    if (name && !code) found.push(`VV sekcia '${name}' neobsahuje všetky potrebné dáta, odstráňte ju a pridajte znova`);
    if (!name) found.push('v dekurze sa nachádza prázdny výkon');
    const count = Number(section.getValueFromField('count') ?? 0);
    if (count >= 1) {
      if (count > MOST_LIKELY) found.push(`VV ${code} = ${count}: podozrivý počet výkonov`);
      if (code) isReported = true;
    } else found.push(`VV ${code}: nesprávny počet výkonov. počet musí byť kladné číslo.`);
  }
  return isReported ? found : [...found, 'chýba vykázaný výkon'];
});
