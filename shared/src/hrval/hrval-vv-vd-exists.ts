import { codeIn, sectionsOf, validator, withoutDiagnosis } from './validator.ts';

export default validator('validateVvVdExists', ({ helper }) =>
  sectionsOf(helper, 'vv').flatMap((section) => (codeIn(section) ? withoutDiagnosis(helper, section, `výkon ${codeIn(section)}`) : [])),
);
