import { sectionsOf, validator } from './validator.ts';

const CHECK = 'K';

export default validator('validateOdMissingK', ({ helper }) =>
  sectionsOf(helper, 'od').flatMap((section) =>
    section.getPropertyValueFromField('reason') === CHECK && helper.vvList.includes('62')
      ? ['vykazujete výkon "62" pri type vyšetrenia "Kontrola", toto bude ZP zamietnuté']
      : [],
  ),
);
