import { isEmptyField, sectionsOf, validator, withoutDiagnosis } from './validator.ts';

export default validator('validateR', ({ helper }) => [
  ...['r', 'r-p'].flatMap((code) =>
    sectionsOf(helper, code).flatMap((section) => {
      if (isEmptyField(section, 'id')) return ['recept neobsahuje liek'];
      const what = `recept na ${section.getValueFromField('id')}`;
      return [...(isEmptyField(section, 'qty') ? [`${what} neobsahuje počet balení`] : []), ...withoutDiagnosis(helper, section, what)];
    }),
  ),
  ...sectionsOf(helper, 'r-ml').flatMap((section) =>
    isEmptyField(section, 'title') ? [] : withoutDiagnosis(helper, section, `recept na ${section.getValueFromField('title')}`),
  ),
]);
