import { type FormData, form, NO_PATIENT } from './form.ts';
import { sectionOrHrPriority } from './helpers.ts';

const COVID = 'COV';

export default form({
  id: 'oc-certifikat',
  title: 'Certifikát o očkovaní',
  isDisabled: (printData) => {
    const { p, s, sc } = printData as FormData;
    if (!p) return NO_PATIENT;
    const { oc, ol } = s?.data ?? {};
    if (!oc || !ol) return 'dekurz neobsahuje sekcie oc a ol';
    if (!oc.some(({ value }) => value.id?.props.id === COVID)) return 'len pre COVID očkovanie';
    return { priority: sectionOrHrPriority('oc', sc) };
  },
});
