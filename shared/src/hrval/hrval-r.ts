import { isEmptyField, sectionsOf, validator } from './validator.ts';

export default validator('validateR', ({ helper }) =>
  ['r', 'r-p'].flatMap((code) =>
    sectionsOf(helper, code).flatMap((section) => {
      if (isEmptyField(section, 'id')) return ['recept neobsahuje liek'];
      return isEmptyField(section, 'qty') ? [`recept na ${section.getValueFromField('id')} neobsahuje počet balení`] : [];
    }),
  ),
);
