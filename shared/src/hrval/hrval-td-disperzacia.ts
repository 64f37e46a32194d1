import { jeSpecialista } from '../clever-utils/doctors.ts';
import { isMissing } from '../clever-utils/texts.ts';
import { isEmptyField, sectionsOf, validator } from './validator.ts';

export default validator('validateTDDisperzacia', ({ entry, helper }) => {
  const lasting = sectionsOf(helper, 'td');
  if (lasting.length === 0) return undefined;
  const [diagnosis] = sectionsOf(helper, 'vd');
  const found = !diagnosis || isEmptyField(diagnosis, 'id') ? ['TD: sekcia VD musí byť vyplnená'] : [];
  for (const section of lasting) {
    const values = section.buildFieldValueMap(true, true);
    const lacks = (...names: string[]) => names.every((name) => isMissing(values[name]));
    if (!values.dispenzarizacia) continue;
    if (!jeSpecialista(entry.ownerId)) found.push('TD: disperzácia nie je možná u lekára, ktorý nie je špecialista');
    if (lacks('id')) found.push('TD: diagnóza musí byť vyplnená');
    if (lacks('ok')) found.push('TD: "obdobie kontroly" musí byť zadané');
    if (lacks('frekvencia')) found.push('TD: "frekvencia" musí byť zadaná');
    if (lacks('to', 'dlzka')) found.push('TD: "dĺžka dispenzarizácie" musí byť zadaná');
  }
  return found;
});
