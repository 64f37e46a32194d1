import getTdDispState, { type TdLogItem } from '../get-td-disp-state.ts';
import { codeIn, sectionsOf, validator } from './validator.ts';

export default validator('validateXTDDisperzacia', ({ entry, helper, patientInfo }) => {
  const log = (patientInfo?.tdLog ?? []) as readonly TdLogItem[];
  const ended = sectionsOf(helper, 'xtd');
  if (log.length === 0 || ended.some((section) => !codeIn(section))) return undefined;
  const written = new Date(entry.time).getTime();
  const position = log.findIndex(({ dHr }) => new Date(dHr).getTime() === written);
  return ended.flatMap((section) =>
    getTdDispState(codeIn(section), position, log).state && !section.buildFieldValueMap(true).vyradenie
      ? ['XTD: pre úspešné vytvorenie dispenzarizačnej dávky musíte uviesť "dôvod vyradenia".']
      : [],
  );
});
