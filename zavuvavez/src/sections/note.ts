import { yearAhead } from 'shared/dates';
import { FieldDate, FieldDateTime, FieldHtml, FieldList } from '../fields.ts';
import { Section } from '../sections.ts';
import { choices } from './definitions.ts';

/** A note about the patient, with the day from which to remind of it. */
export class SectionPoznamka extends Section {
  constructor() {
    super('p', 'Poznámka', '', [
      new FieldHtml('text', '', 'text poznámky'),
      new FieldDateTime('at', 'upozorňovať od').yearFrom(yearAhead),
      new FieldList('priority', 'dôležité', '', choices([0, 'bežne'], [10, 'stredne'], [20, 'veľmi'])).setDefault(0),
      new FieldDate('done', 'vybavené dňa'),
    ]);
    this.setHistoryActions([
      { label: 'vybavené/nevybavené', action: 'createCbAlterSectionPToggleDone' },
      {
        label: 'vybavené ku dňu',
        action: 'createCbAlterSectionPSet',
        date: { label: 'Dátum', payload: (date) => ({ done: date || false }) },
      },
    ]);
  }
}
