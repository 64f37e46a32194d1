import { Field, OPEN_ON_HOTKEY } from '../field.ts';
import { FieldDate, FieldList, FieldSearchLekar } from '../fields.ts';
import { sharingCentres } from '../installation.ts';
import { Section } from '../sections.ts';
import { choices } from './definitions.ts';

/** The patient registers with the doctor. */
export class SectionKapitovany extends Section {
  constructor() {
    super('kp', 'Kapitácia', 'Kapitácia', [
      new FieldDate('date', 'odo dňa'),
      new Field('comment', 'poznámka', 'komentár ku kapitácii pacienta'),
      new FieldSearchLekar('prev_lekar', 'predchádzajúci lekár').holds('fact').setMaxText(30).setAutoOpen(OPEN_ON_HOTKEY),
      new Field('zs', 'zakonný zástupca', 'meno zakonného zástupcu').holds('identity'),
    ]);
  }
}

export class SectionKapitovanyCanceled extends Section {
  constructor() {
    super('xkp', 'Kapitácia ukončená', 'Kapitácia ukončená', [
      new FieldDate('date', 'do dňa'),
      new FieldList(
        'dovod',
        'dôvod ukončenia',
        '',
        choices(['1', 'úmrtie'], ['2', 'zmena poisťovne'], ['3', 'zmena bydliska'], ['4', 'zmena lekára'], ['5', 'odchod do cudziny']),
      ),
      new Field('comment', 'poznámka', 'komentár k ukončeniu kapitácie pacienta'),
    ]);
  }
}

const sharedWith = () => new FieldList('group', 's kým majú byť zdielané zdr. záznamy pacienta', '', sharingCentres);

/** The patient's records are shared with a partner centre. */
export class SectionShare extends Section {
  constructor() {
    super('share', 'Zdielanie', 'Zdielanie s inými zložkami', [sharedWith()]);
  }
}

export class SectionShareEnd extends Section {
  constructor() {
    super('xshare', 'Ukončenie zdielania', 'Ukončenie zdielania s inými zložkami', [sharedWith()]);
  }
}

export const capitation = (): Section[] => [
  new SectionKapitovany(),
  new SectionKapitovanyCanceled(),
  new SectionShare(),
  new SectionShareEnd(),
];
