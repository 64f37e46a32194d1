import { Field } from '../field.ts';
import { FieldHtml, FieldList } from '../fields.ts';
import { Section } from '../sections.ts';
import { choices, isChosen } from './definitions.ts';

/** Sections that only templates hold: variables, templates within the template, messages to patients. */
export const templateParts = (): Section[] => [
  new Section('premenna', 'Premenná', '', [
    new Field('name', 'meno'),
    new FieldList(
      'type',
      'typ',
      '',
      choices('text', ['number', 'číslo'], ['fn-score', 'výpočet SCORE'], ['expr', 'výraz'], 'csv', 'json', 'yaml'),
    ).setDefault('text'),
    new Field('value', 'hodnota').showIf(isChosen('type', 'text', 'number', 'expr')),
    new FieldHtml('valueLong', 'hodnota').showIf(isChosen('type', 'csv', 'json', 'yaml')),
  ]),
  new Section('vlozit', 'Vložiť', '', [new Field('title', 'názov vzoru'), new Field('source', 'zdroj'), new Field('vars', 'premenne')]),
  new Section('sablona', 'Šablóna', '', [
    new FieldList('type', 'typ', '', choices(['email', 'Email'], ['sms', 'SMS'])).setDefault('email'),
    new Field('subject', 'Predmet').showIf(isChosen('type', 'email')),
    new FieldHtml('text', 'Správa'),
  ]),
];
