import { hrTypes, reportPriorities } from 'shared/cs/entries';
import { type FormData, form, NO_ENTRY } from './form.ts';
import { autoprint, stamp } from './options.ts';

export default form({
  id: 'doklad-fa',
  title: 'Faktúra',
  isDisabled: (data) => {
    const { s } = data as FormData;
    if (!s) return NO_ENTRY;
    return s.type === hrTypes.accountingDocument ? { priority: reportPriorities.hr } : 'záznam nie je faktúra';
  },
  options: [stamp, autoprint],
});
