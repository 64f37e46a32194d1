import { isEmptyField, sectionsOf, validator } from './validator.ts';

export default validator('validatePNCislo', ({ helper }) =>
  sectionsOf(helper, 'pn').flatMap((section) => (isEmptyField(section, 'id') ? ['práceneschopnosti (PN) chýba číslo'] : [])),
);
