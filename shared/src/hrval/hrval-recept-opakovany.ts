import { prescriptionCodes } from '../cs/entries.ts';
import { sectionsToSend, validator } from './validator.ts';

export default validator('validateOpakovanyRecept', ({ helper }) =>
  sectionsToSend(helper, ...prescriptionCodes).flatMap((section) => {
    const { repeatCount, repeatAfter, id, title } = section.buildFieldValueMap();
    return Number(repeatCount) > 1 && !(Number(repeatAfter) > 0)
      ? [`opakovanému predpisu ${id || title || ''} chýba počet dní medzi výberom`]
      : [];
  }),
);
