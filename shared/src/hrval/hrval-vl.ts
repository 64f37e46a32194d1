import { isEmptyField, sectionsOf, validator } from './validator.ts';

export default validator('validateVl', ({ helper }) =>
  sectionsOf(helper, 'vl').flatMap((section) => (isEmptyField(section, 'odbor') ? ['výmenný lístok neobsahuje odborné zameranie'] : [])),
);
