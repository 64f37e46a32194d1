import { Field } from '../field.ts';
import { FieldDateTime, FieldList, FieldN, FieldSwitchLogical } from '../fields.ts';
import { Section } from '../sections.ts';
import { choices } from './definitions.ts';

/** An appointment of the patient. The calendar knows it by its `objId`. */
export class SectionObjednanie extends Section {
  constructor() {
    super('obj', 'Objednanie', 'Termín objednania pacienta na vyšetrenie/liečbu', [
      new FieldList('type', '', '', 'appointmentTypes', { sort: true }).setDefault('O').allowUserOverride(true),
      new FieldList('cal', 'kalendár'),
      new FieldDateTime('time', 'termín'),
      new FieldN('duration', 'trvanie', 'dĺžka trvania v minútach'),
      new Field('text', 'poznámka', 'iná poznámka k termínu'),
      new FieldList('display', 'zobrazenie', '', choices([1, 'základné'], [0, 'nezobrazuje meno'])),
      new FieldList(
        'style',
        'štýl',
        '',
        Array.from({ length: 18 }, (_none, id) => ({ id, label: String(id), cssClass: `appo-style-${id}` })),
      ),
      new FieldSwitchLogical('sync', 'synchro.'),
    ]);
    this.addRef('objId');
  }
}
