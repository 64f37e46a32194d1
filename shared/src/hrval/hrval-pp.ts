import { isEmptyField, sectionsOf, validator } from './validator.ts';

export default validator('validatePP', ({ helper }) =>
  sectionsOf(helper, 'pp').flatMap((section) => {
    if (isEmptyField(section, 'id')) return ['poukaz neobsahuje zdravotnú pomôcku'];
    return isEmptyField(section, 'qty') ? [`poukaz na ${section.getValueFromField('id')} neobsahuje počet`] : [];
  }),
);
