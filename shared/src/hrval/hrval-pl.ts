import { codeIn, isEmptyField, sectionsOf, validator } from './validator.ts';

export default validator('validatePL', ({ helper, opts: { validVV = {} } }) =>
  sectionsOf(helper, 'pl').flatMap((section) => {
    const found: string[] = [];
    const procedure = helper.findBefore('vv', section);
    const allowed = validVV[codeIn(section)];
    if (!procedure) found.push('sekciu Podaný Liek(pl) musí predchádzať sekcia Vykazný Výkon(vv)');
    else if (allowed && codeIn(procedure) && !allowed.includes(codeIn(procedure)))
      found.push('nepovolená kombinácia podaného lieku a výkonu');
    if (isEmptyField(section, 'id')) found.push('prázdny podaný liek');
    return found;
  }),
);
