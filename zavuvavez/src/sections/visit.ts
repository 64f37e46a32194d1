import { yearUntilNow } from 'shared/dates';
import { ExpandHistory } from '../expand-history.ts';
import { Field } from '../field.ts';
import { FieldDate, FieldDateTime, FieldFiles, FieldHtml, FieldList, FieldSearchLekar, FieldSwitchX } from '../fields.ts';
import { Section } from '../sections.ts';
import { choices, isChosen, now, searchDiagnosis } from './definitions.ts';

/** Completes the reason with the doctor who sent the patient. */
const referringDoctor = () => new FieldSearchLekar('', '', '', { dontParseCurrentValue: true });

const isReferral = isChosen('reason', 'O', 'V');
const isForInsurance = isChosen('reason', 'SP');

/** Why and from whom the patient came, what is handed out and attached, and the end of a case. */
export const visit = (): Section[] => [
  new Section('zl', 'Zastupujúc lekára', '', [new FieldSearchLekar('id').expandHistory('zl')]).once(),
  new Section('od', 'Dôvod vyšetrenia', 'dôvod vyšetrenia, referencia na odosielajúceho lekára', [
    new FieldList('reason', '', '', [
      { id: 'K', label: 'kontrola pacienta' },
      { id: 'O', label: 'na základe odoslania lekárom', action: referringDoctor() },
      { id: 'V', label: 'na základe výmenného lístku', action: referringDoctor() },
      { id: 'A', label: 'neodkladná starostlivosť' },
      { id: 'D', label: 'dispenzárna starostlivosť' },
      { id: 'OP', label: 'operačný protokol' },
      { id: 'P', label: 'priame ošetrenie bez odosielajúceho lekára' },
      { id: 'SP', label: 'na základe vyžiadania Sociálnou poisťovňou' },
      new ExpandHistory('od'),
    ]).holds(({ value }) => (value.reason?.props.id ? 'identity' : 'text')), // with the doctor who has sent him
    new FieldDate('datum', 'zo dňa').holds('identity').yearFrom(yearUntilNow).showIf(isReferral),
    searchDiagnosis('dg', 'Dg. pri odoslaní').holds('identity').minor().showIf(isReferral),
    new FieldDate('datumVyziadania', 'dátum vyžiadania').yearFrom(yearUntilNow).showIf(isForInsurance),
    new Field('posudkovyLekar', 'Kód posudkového lekára').holds('fact').showIf(isForInsurance),
    new Field('id', 'identifikátor').holds('identity').showIf(isChosen('reason', 'V')),
  ]).once(),
  new Section('tl', 'Univerzálne tlačivo', 'Univerzálna sekcia pre tlačivá/potvrdenia', [
    new FieldHtml('nadpis', 'Nadpis', 'nadpis v tlačive'),
    new FieldHtml('podnadpis', 'Podnadpis', 'podnadpis v tlačive'),
    new FieldHtml('obsah', 'Obsah:'),
    new FieldList(
      'hlavicka',
      'hlavička',
      'vyberte typ hlavičky',
      choices(['1', 'Len údaje poskytovateľa'], ['2', 'Aj tabuľka s údajmi pacienta'], ['3', 'Bez hlavičky']),
    ).setDefault('1'),
    new FieldSwitchX('podpis', 'Pridaj podpis lekára').setDefault(1),
    new FieldSwitchX('peciatka', 'Pridaj sken pečiatky'),
    new FieldList('pageFormat', 'Formát papiera', '', choices('A4', ['A5', 'A5 - na výšku'], ['A5s', 'A5 - na šírku'], 'A6')).setDefault(
      'A4',
    ),
  ]),
  new Section('pril', 'Prílohy', '', [new FieldFiles('file1', 'zoznam súborov').filesCount(10)]),
  new Section('xcase', 'Prípad ukončený', '', [new FieldDateTime('date', 'dátum').setDefault(now)]).once(),
];
