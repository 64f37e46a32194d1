import { isEmptyField, sectionsToSend, validator, withoutDiagnosis } from './validator.ts';

export default validator('validatePP', ({ helper }) =>
  sectionsToSend(helper, 'pp').flatMap((section) => {
    if (isEmptyField(section, 'id')) return ['poukaz neobsahuje zdravotnú pomôcku'];
    const what = `poukaz na ${section.getValueFromField('id')}`;
    return [...(isEmptyField(section, 'qty') ? [`${what} neobsahuje počet`] : []), ...withoutDiagnosis(helper, section, what)];
  }),
);
