import { isEmptyField, relevant, sectionsOf, validator } from './validator.ts';

/** The national records take no entry without a diagnosis. */
export default validator('validateVdEmpty', ({ helper }) => {
  const diagnoses = sectionsOf(helper, 'vd');
  if (diagnoses.length === 0) return [relevant('chýba diagnóza')];
  return diagnoses.some((section) => isEmptyField(section, 'id')) ? [relevant('v dekurze sa nachádza prázdna diagnóza')] : undefined;
});
