import { codeIn, sectionsOf, validator } from './validator.ts';

export default validator('validateVvVdExists', ({ helper }) =>
  sectionsOf(helper, 'vv').flatMap((section) =>
    codeIn(section) && !helper.findBefore('vd', section) ? [`výkonu ${codeIn(section)} nepredchádza diagnóza`] : [],
  ),
);
