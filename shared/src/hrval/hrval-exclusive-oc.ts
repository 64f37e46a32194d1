import { isoDate2YYYYMMDD } from '../clever-data/persons.ts';
import { dayOfFact } from '../summary-utils.ts';
import { codeIn, sectionsOf, validator } from './validator.ts';

/** The summary holds the entry that is checked, so one vaccination of the day is its own. */
export default validator('validateExclusiveOc', ({ entry, helper, ctx }) =>
  sectionsOf(helper, 'oc').flatMap((section) => {
    const type = codeIn(section);
    const day = isoDate2YYYYMMDD(String(section.getPropertyValueFromField('datum') || entry.time));
    const facts = ctx.filterFacts(ctx.selCurrentPatientSummary(), { $arrayId: `oc-${type.toUpperCase()}` });
    const isTwice = facts.filter((fact) => isoDate2YYYYMMDD(dayOfFact(fact)) === day).length > 1;
    return isTwice
      ? [`Detekovali sme, že daný typ očkovania ${type} už bol dnes zadaný. Je nutné túto chybu opraviť, musíte odstrániť duplicitu!`]
      : [];
  }),
);
