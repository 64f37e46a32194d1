import { toNumber } from 'shared/cleverUtils';
import type { FieldValue } from 'shared/entry-json';
import { type CalcFn, Field } from '../field.ts';
import { FieldBool, FieldList, FieldMedicationSchedule, FieldR, FieldSearch } from '../fields.ts';
import { Section } from '../sections.ts';
import { choices, isChosen, isNotChosen, searchDiagnosis } from './definitions.ts';
import { NO_SHARE, searchByName, totalOf } from './prescription-rules.ts';

/** Lasting treatment with a drug that the insurer pays for only after approving it. */
export class SectionLiekVynimka extends Section {
  constructor() {
    super(
      'lvyn',
      'Liek na výnimku',
      'Sekcia slúži na zachytenie aktuálnej biologickej liečby pacienta liekom na výnimku, pomáha pri manažmente schvaľovania lieku na výnimku.',
      [
        searchDiagnosis('dg', 'Diagnóza').onNextLine(),
        new FieldSearch('liek', 'Liek', '', ['liek', 'atc', 'potravina'], '@liek @atc ', 'kod').expandHistory('liek').onNextLine(),
        new FieldList('forma', 'forma liečiva', '', choices('infúzia', 'injekcia', 'tableta')).setDefault('infúzia'),
        new Field('zvj', 'ZVJ').showIf(isNotChosen('forma', 'tableta')),
        new FieldList('typ', 'špecifické podmienky', '', choices(['P', 'Centrálny nákup ZP'])).showIf(isNotChosen('forma', 'tableta')),
        new FieldMedicationSchedule('schedule', 'dáv.', 'odporúčané dávkovanie pre užívanie liečiva', 'davkovanie').showIf(
          isChosen('forma', 'tableta'),
        ),
        new Field('balenia', 'Balenia').onNextLine(),
        new Field('obdobie', 'Obdobie'),
        new Field('davkovanie', 'Dávkovanie'),
      ],
    );
  }
}

/** A drug that the patient must not be given. */
export class SectionZakazanyLiek extends Section {
  constructor() {
    super('r-zl', 'Zakázaný liek', '', [
      new FieldSearch('id', '', '', ['liek', 'atc', 'potravina'], '@liek @atc ', 'kod').expandHistory('r'),
    ]);
    this.lasting();
  }
}

/** A medical aid that the patient must not be given. */
export class SectionZakazanaPomocka extends Section {
  constructor() {
    super('pp-zp', 'Zakázaná pomôcka', '', [new FieldSearch('id', '', '', ['pomocka'], '@pomocka ', 'kod').expandHistory('pp')]);
    this.lasting();
  }
}

/** The units that are reported, in one package. */
const unitsIn = ({ props }: FieldValue): number => {
  const units = props.zvjPocetBal ?? props.bal ?? '';
  return units === '' ? 1 : toNumber(units);
};

/** What the patient pays for all that he was given. */
const patientsPart: CalcFn = ({ id, qty, dpljed }, field) => {
  if (!qty?.value || !(dpljed?.value || (id && Object.hasOwn(id.props, 'dpl')))) return 0;
  const own = dpljed?.props.value;
  return totalOf(field, typeof own === 'number' ? own : id ? toNumber(id.props.dpl) / unitsIn(id) : Number.NaN, qty, NO_SHARE);
};

/** What the insurer pays for it. */
const insurersPart: CalcFn = ({ id, qty, payoff }, field) => {
  const own = payoff?.props.value;
  if (!qty?.value || !(typeof own === 'number' || (id && Object.hasOwn(id.props, 'cena')))) return 0;
  const price = typeof own === 'number' ? own : id ? (toNumber(id.props.cena) - toNumber(id.props.dpl)) / unitsIn(id) : Number.NaN;
  return totalOf(field, price, qty, 'Chýbajúci údaj "úhrada ZP za liek". Nie je možné určiť celkovú cenu pre ZP.');
};

const PRICED_BY = ['id', 'qty', 'payoff', 'dpljed'];

const quantityExamples = [
  '1. ak boli podané 2 ampule 35816  Ondansetron Kabi 2 mg/m, sol inj 5x4 ml, napíšte 2,  keďže ako jedna ZVJ je 1INF',
  '2. ak bolo podané 6 kvapiek (1kv. = 1 dávka = 0,05 ML) z 84304 D-AL PRICK TEST(MIX), napíšte 6',
  '3. ak boli podané 2 inj. (=6KU)14548 Neorecormon 3000 IU sol inj 6x0,3ml/3000 IU, napíšte 6, keďže 1 ZVJ=1KU.',
  '4. ak bola podaná 1 predplnená striekačka z 76247 ARANESP (=80MCG) sol .inj . 1x0,4ml,  napíšte 80',
  '5. ak bolo podané 20ml  z  40693 SCANLUX  300 sol inj 10x100ml, napíšte  20, keďže ako 1 ZVJ je 1ml',
  '6. ak bolo podané 6ml z 00502 MESOCAIN 10x10 inj1%, napíšte 6, keďže ako jedna ZVJ je jeden mililiter',
];

/** A drug given at the surgery and reported to the insurer. */
export class SectionAplikovanyLiek extends Section {
  constructor() {
    super('pl', 'Podaný liek', 'Liek podaný v ambulancii', [
      new FieldSearch('id', '', '', ['liek', 'pomocka'], searchByName('@liek @pomocka', true)).expandHistory('pl'),
      new FieldR('qty', 'množstvo ZVJ', 'množstvo podaného lieku v základnej vykazovacej jednotke')
        .setDefault(1)
        .info(quantityExamples.join('<br>')),
      new FieldR('payoff', 'prepíš jed. cenu ZP', 'ak je zadaná táto cena použije sa namiesto cenníkovej ceny za jednotku úhrady pre ZP'),
      new FieldR(
        'dpljed',
        'prepíš jed. cenu pacienta',
        'ak je zadaná táto cena použije sa namiesto cenníkovej ceny za jednotku doplatku pacienta',
      ),
      new FieldR('dpl', 'dopl. pacient', 'doplatok pacienta').setLock().setCalc(PRICED_BY, patientsPart),
      new FieldR('uhradazp', 'úhrada ZP', 'cena ktorú hradi zdravotná poisťovňa').setLock().setCalc(PRICED_BY, insurersPart),
      new FieldList('typ', 'špecifické podmienky', '', choices(['P', 'Centrálny nákup ZP'])),
      new Field(
        'kodl',
        'alt. kód lieku',
        'prepíšte kód lieku pod akým bude liek vykázaný do poisťovne množstvo podaného lieku v základnej vykazovacej jednotke',
      ),
      new FieldBool('speci', 'vykazuj osobitne', 'vykazuj do osobitej dávky a faktúry'),
    ]);
    this.info(
      'Túto sekciu použite pre lieky podávané priamo na ambulancii. Ako určit správne množstvo ZVJ pozrite pomoc na "množstvo ZVJ" poli(skratka Ctrl+i).',
    );
  }
}

export const drugs = (): Section[] => [
  new SectionLiekVynimka(),
  new SectionZakazanyLiek(),
  new SectionZakazanaPomocka(),
  new SectionAplikovanyLiek(),
];
