import { form, NO_ENTRY, NO_PATIENT } from './form.ts';
import { sectionOrHrPriority } from './helpers.ts';

const PAIN_ASSESSMENT = '74';

export default form({
  id: 'posudok-bolestne',
  title: 'Lekársky posudok o bolestnom a o sťažení spoločenského uplatnenia',
  enableProfile: false,
  autoPrint: true,
  isDisabled: (data, { hrHelper }) => {
    if (!data.p) return NO_PATIENT;
    if (!data.s) return NO_ENTRY;
    if (!hrHelper?.vvList.includes(PAIN_ASSESSMENT)) return 'dekurz neobsahuje výkon 74';
    return { priority: sectionOrHrPriority('vv', data.sc) };
  },
});
