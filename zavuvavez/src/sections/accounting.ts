import { Field } from '../field.ts';
import type { ListItem } from '../fields/list.ts';
import { FieldDate, FieldList, FieldN, FieldR, FieldSequenceDynamic } from '../fields.ts';
import { Section } from '../sections.ts';
import { identityOf, now, numberIn, seriesOf } from './definitions.ts';

/** The kinds of documents that the practice issues, each with a number series. */
const documentTypes = (field: Field): ListItem[] =>
  Object.entries(seriesOf(field))
    .filter(([id, { accountingDoc }]) => id === 'fa0' || accountingDoc)
    .map(([id, { label }]) => ({ id, label }));

const receiptPurposes = (field: Field): ListItem[] => [
  { id: null, label: 'Úhrada' },
  ...((identityOf(field).config?.receiptDocument as readonly ListItem[] | undefined) ?? []),
];

/** An invoice and its lines. */
export const invoice = (): Section[] => [
  new Section('dodavatel', 'Dodávatel', '', [
    new Field('iban', 'IBAN', 'nevyplňte ak sa nemení'),
    new Field('banka', 'banka', 'nevyplňte ak sa nemení'),
  ]).once(),
  new Section('doklad', 'Doklad', '', [
    new FieldList('typ', 'Typ', '', documentTypes),
    new FieldSequenceDynamic('cs', 'číslo', 'číslo dokladu v tvare `{pattern}`'),
    new Field('vs', 'VS', 'variabilný symbol (odvodený z čísla dokladu, ak nie je vyplnený)').onNextLine(),
    new Field('ks', 'KS', 'koštantný symbol'),
    new Field('ss', 'SS', 'špecifický symbol'),
    new Field('ref', 'referencia', 'čislo objednávky/zmluvy na základe ktorej bol doklad vystavený').onNextLine(),
    new FieldDate('dodanie', 'dodanie', 'dátum dodania / zdanitelného plnenia (dátum vytvorenia dokladu, ak prázdne)').onNextLine(),
    new FieldN('dni', 'dní splatnosti', 'počet dní splatnosti'),
    new FieldDate('splatnost', 'splatnosť', 'dátum splatnosti'),
  ]).once(),
  new Section('subjekt', 'Subjekt', '', [
    new Field('nazov', 'názov', 'názov odberateľa/dodávateľa'),
    new Field('ico', 'IČO').onNextLine(),
    new Field('dic', 'DIČ'),
    new Field('icdph', 'IČDPH'),
    new Field('ulica', 'ulica').onNextLine(),
    new Field('psc', 'psc').onNextLine(),
    new Field('mesto', 'mesto').onNextLine(),
  ]).once(),
  new Section('riadok', 'r.', '', [
    new Field('text').setMinText(30),
    new FieldR('ks', 'množstvo').setDefault(1).setMinText(5),
    new Field('mj').setDefault('ks').setMinText(5),
    new FieldR('cenaj', 'jedn. cena').setMinText(10),
    new FieldR('dph', '%').setMinText(5).showIf(() => false),
    new FieldR('spolu', 'cena')
      .setLock()
      .setMinText(10)
      .setCalc(['ks', 'cenaj'], (values) => numberIn(values, 'ks') * numberIn(values, 'cenaj')),
  ]).continueWithSection('riadok'),
];

/** Discounts and receipts, which health records may hold too. */
export const payments = (): Section[] => [
  new Section('zlava', 'Zľava z ceny', 'Zľava na cene', [
    new FieldR('p', '%', 'percento odpočítané z celkovej ceny za tento dokument'),
    new FieldR('price', 'suma', 'suma odpočítaná z celkovej ceny za tento dokument'),
  ]).once(),
  new Section('b-pd', 'Príjmový doklad', '', [
    new FieldList('ucel', 'Účel', '', receiptPurposes).allowUserOverride(true),
    new FieldR('cena', 'Cena'),
    new Field('cislo_dokladu', 'Poradové číslo dokladu'),
    new FieldDate('datum', 'Dňa').setDefault(now),
  ]),
];
