import { sectionsOf, validator } from './validator.ts';

export default validator('validateLabRequest', ({ helper }) =>
  sectionsOf(helper, 'z-lab').flatMap((section) =>
    section.getProperty('barcodeMissing') ? ['Žiadanka sa nedá odoslať keďže ste ešte nevyplnili čiarové kódy pre odobraný materiál'] : [],
  ),
);
