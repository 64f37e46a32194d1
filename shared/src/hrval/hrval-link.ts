import { isEmptyField, sectionsToSend, validator } from './validator.ts';

/** Only messages by mail name whom they go to; without a name they go to the patient's own address. */
export default validator('validateLink', ({ helper, patient }) =>
  sectionsToSend(helper, 'link').flatMap((section) => {
    const isMail = section.getPropertyValueFromField('label') === 'veskExchange';
    return isMail && !patient.email && isEmptyField(section, 'to') ? ['správe pacientovi chýba adresát'] : [];
  }),
);
