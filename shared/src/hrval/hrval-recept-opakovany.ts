import { prescriptionCodes } from '../cs/entries.ts';
import { sectionsOf, validator } from './validator.ts';

export default validator('validateOpakovanyRecept', ({ helper }) =>
  prescriptionCodes.flatMap((code) =>
    sectionsOf(helper, code).flatMap((section) => {
      const { repeatCount, repeatAfter, id, title } = section.buildFieldValueMap();
      return Number(repeatCount) > 1 && !(Number(repeatAfter) > 0)
        ? [`opakovanému predpisu ${id || title || ''} chýba počet dní medzi výberom`]
        : [];
    }),
  ),
);
