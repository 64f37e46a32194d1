import { isEmptyField, sectionsOf, validator } from './validator.ts';

/** Only messages by mail name whom they go to. */
export default validator('validateLink', ({ helper }) =>
  sectionsOf(helper, 'link').flatMap((section) =>
    section.getPropertyValueFromField('label') === 'veskExchange' && isEmptyField(section, 'to') ? ['správe pacientovi chýba adresát'] : [],
  ),
);
