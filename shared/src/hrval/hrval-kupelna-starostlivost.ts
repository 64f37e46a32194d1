import { isEmptyField, sectionsOf, validator } from './validator.ts';

export default validator('validateKupelnaStarostlivost', ({ helper }) =>
  sectionsOf(helper, 't-kupelna-starostlivost').flatMap((section) => [
    ...(isEmptyField(section, 'hlavna_diagnoza') ? ['návrh na kúpeľnú starostlivosť neobsahuje hlavnú diagnózu'] : []),
    ...(isEmptyField(section, 'starostlivost') ? ['návrh na kúpeľnú starostlivosť neobsahuje druh starostlivosti'] : []),
  ]),
);
