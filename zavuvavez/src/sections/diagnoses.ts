import { yearAhead, yearUntilNow } from 'shared/dates';
import type { DekurzSectionRecord } from 'shared/entry-json';
import { Field } from '../field.ts';
import type { SearchItem } from '../fields/search.ts';
import { FieldBool, FieldDate, FieldList, FieldN, FieldSearch, FieldSearchHistory } from '../fields.ts';
import { Section } from '../sections.ts';
import { choices, isAbove, isChosen, searchDiagnosis } from './definitions.ts';

/** The doctor keeps the patient under regular care for the diagnosis. */
const isFollowedHere = isAbove('dispenzarizacia', 0);

/** Takes the note over from the permanent diagnosis that is being ended. One from the code lists has none. */
function takeNote({ payloadSlim }: SearchItem, field: Field): void {
  const ended = payloadSlim?.props?.section as DekurzSectionRecord | undefined;
  if (!ended || ended.value.id?.value) field.parent?.byName('text')?.setValue(ended?.value.text?.value);
}

export const diagnoses = (): Section[] => [
  new Section('vd', 'Dg.', '', [
    searchDiagnosis('id').highlight().inlineSearch('inlineSearchVd'),
    new Field('text', '/', 'tu upresníte diagnózu').minor(),
  ])
    .searchKeywords('Vykázaná diagnóza, Dg,  diagnóza')
    .labelInfo('id'),
  new Section('td', 'Trvalá Dg.', '', [
    searchDiagnosis('id'),
    new Field('text', 'poznámka', 'upresnite podrobnosti diagnózy, napr. látka na ktorú je pacient alegický'),
    new FieldDate('from', 'zistené dňa', 'dátum odkedy platí táto diagnóza').yearFrom(yearUntilNow),
    new FieldBool(
      'first',
      'diagnostikované prvýkrat',
      'vyberte ano ak táto diagnoze je pacientovi diagnostikovaná prvykrát, použite pri generacii statistik pre NCZI',
    ),
    new FieldDate('to', 'platí do', 'dátum dokedy platí táto diagnóza, napr. Z32(gravidita) platí limitovaný čas').yearFrom(yearAhead),
    new FieldBool('dispenzarizacia', 'sledovaný/dispenzarizovaný u mňa', 'potrebujete vyplniť iba ak posielate dispenzarizačnú dávku'),
    new FieldSearch('lekar', 'u lekára', 'špecialista kde je pacient dispenzarizovaný', ['lekar'], '@lekar ')
      .holds('fact')
      .showIf(isChosen('dispenzarizacia', 0)),
    new FieldSearch('idch', 'kód choroby', 'vyberte kód choroby podľa číselníka Uzds', ['choroba'], '@choroba ')
      .expandHistory('idch')
      .showIf(isFollowedHere),
    new FieldList('ok', 'obdobie kontroly', '', choices(['M', 'Mesiac'], ['R', 'Rok'])).showIf(isFollowedHere),
    new FieldN(
      'frekvencia',
      'nasledujúca kontrola - frekvencia',
      'dĺžka trvania do nasledujúcej kontroly v\u00a0 mesiacoch alebo rokoch (v závislosti od vyplnenia poľa "obdobie kontroly"',
    ).showIf(isFollowedHere),
    new FieldN(
      'dlzka',
      'dĺžka dispenzarizácie(v mesiacoch)',
      'uviesť dĺžku predpokladaného trvania dispenzárnej starostlivosti v mesiacoch, kde 0 (nula) je predpokladaná celoživotná dispenzarizácia',
    ).showIf(isFollowedHere),
    new FieldBool('zp', 'schválené v ZP', 'toto pole umožňuje potvrdit/poznačiť či dispenzariáciu schválila ZP').showIf(isFollowedHere),
  ]).searchKeywords('Diagnóza, Dispenzarizácia, Chronická'),
  new Section('xtd', 'Zrušenie trvalej diagnózy', '', [
    new FieldSearchHistory('id', 'kód', '', ['td'], ['zz_section', 'diagnoza']).allowUserOverride(true).onSearchSelect(takeNote),
    new Field('text', 'poznámka'),
    new FieldDate('from', 'zistené dňa').yearFrom(yearUntilNow),
    new FieldList(
      'vyradenie',
      'dôvod vyradenia',
      '',
      choices(
        ['Z', 'zrušenie dispenzarizácie ktorá bola nesprávne zaslaná'],
        ['T', 'nedodržanie plánovaného termínu bez\u00a0ospravedlnenia'],
        ['S', 'zmena zdrav. stavu poistenca'],
        ['E', 'úmrtie poistenca'],
        ['P', 'zmena zdravotnej poisťovne'],
        ['L', 'zmena ošetrujúceho lekára'],
        ['I', 'iné, dôvod uviesť v poznámke'],
      ),
    ),
  ]).searchKeywords('Diagnóza, Dg, Dispenzarizácia'),
];
