import { yearAhead, yearUntilNow } from 'shared/dates';
import { emailPattern } from '../catalogue-values.ts';
import { htmlToText } from '../clean-html.ts';
import { Field } from '../field.ts';
import { FieldBool, FieldDate, FieldHtml, FieldLabel, FieldList, FieldN, FieldR, FieldSearch, FieldSwitchX } from '../fields.ts';
import { Section, type Validator } from '../sections.ts';
import { choices, isAbove } from './definitions.ts';

const searchAid = (name: string, title: string): FieldSearch =>
  new FieldSearch(name, title, 'vyberte pomôcku z číselníka', ['pomocka'], '@pomocka ').expandHistory('pp').ss(false);

const CONTACT: readonly (readonly [name: string, pattern: RegExp, error: string])[] = [
  ['meno', /^\S+\s\S/, "Meno nie je v tvare 'Priezvisko Meno'"],
  ['tel', /^(?:(?:\+|00 ?)421 ?|0)(?!9(?:00|7|8)|8(?:90|5|0|2))\d{3} ?\d{3} ?\d{3}$/, 'Telefónne číslo nie je zadané v správnom tvare'],
  ['email', emailPattern, 'Email nie je zadaný v správnom tvare'],
];
const checkContact: Validator = (values, section) => {
  for (const [name, pattern, error] of CONTACT) {
    const text = htmlToText(values[name]?.value ?? '').replaceAll('\u00a0', ' ');
    section.byName(name)?.setError(text.trim() !== '' && !pattern.test(text) && error);
  }
};

/** Of an unborn child's ultrasound the words are what is usual, such as where the placenta lies. */
const figuresOfDay = (fields: Field[]): Field[] => fields.map((field) => (field instanceof FieldN ? field.holds('measured') : field));

/** Records of single specialties, and the patient's contacts. */
export const specialties = (): Section[] => [
  new Section('potrat', 'Potrat', '', [
    new FieldList(
      'druh',
      'druh',
      'vyberte druh potratu',
      choices(
        ['1', 'spontánny'],
        ['2', 'leg. UPT do 8.týždňa'],
        ['3', 'leg. UPT od 9. do 12. týždňa'],
        ['4', 'leg. UPT od 13. do 24. týždňa'],
        ['5', 'mimomaternicové tehotenstvo '],
        ['6', 'iný'],
        ['7', 'nelegálne UPT'],
      ),
    ),
  ])
    .once()
    .searchKeywords('umelé prerušenie tehotenstva'),
  new Section('pm', 'Posledná menštruácia', 'Dátum posledného menzesu', [
    new FieldDate('datumpm', '', 'dátum poslednej menštruácie').yearFrom(yearUntilNow),
  ]),
  new Section('echog', 'Echogram', '', [
    new Field('PPH', 'PPH'),
    new Field('LVED', 'LVED (v mm)'),
    new Field('LP', 'LP (v mm)'),
    new Field('IVS', 'IVS (v mm)'),
    new Field('EF', 'EF (v %)'),
    new FieldBool('DDF', 'DDF(diastol. dysfunkcia)'),
    new FieldHtml('zaver', 'záver').onNextLine(),
  ]).measured(),
  new Section(
    'sonogv',
    'Tehotenské SONO',
    '',
    figuresOfDay([
      new Field('plod', 'plod'),
      new Field('akcia', 'akcia').setDefault('+'),
      new FieldN('BFHR', 'BFHR (v min)'),
      new Field('poloha', 'poloha').setDefault('+'),
      new Field('pohyby', 'pohyby').setDefault('+'),
      new Field('PV', 'PV').setDefault('v norme'),
      new Field('placenta', 'placenta').setDefault('predná stena'),
      new Field('gr', 'gr.'),
      new FieldR('CLR', 'CRL (v mm)'),
      new FieldR('BPD', 'BPD (v mm)'),
      new FieldR('HC', 'HC (v mm)'),
      new FieldR('AC', 'AC (v mm)'),
      new FieldR('FL', 'FL (v mm)'),
      new FieldR('NT', 'NT (v mm)'),
      new Field('IT', 'IT (v mm)').holds('measured'),
      new Field('NB', 'NB').setDefault('+'),
      new Field('bp', 'biometria plodu').setDefault('symetrická'),
      new FieldN('ov', 'odhad váhy'),
      new FieldR('percentil', 'Percentil'),
      new FieldR('riau', 'RI arteria umbilicalis'),
      new FieldR('piau', 'PI arteria umbilicalis'),
      new FieldR('AUP', 'Arteria uterina - PI vpravo'),
      new FieldR('AUL', 'Arteria uterina - PI vľavo'),
      new Field('ductusv', 'Ductus venosus'),
      new FieldR('cervikometria', 'cervikometria v (mm)'),
      new Field('PPH', 'PPH').setDefault('P I,'),
      new FieldN('gvtt', 'odp. GV (tt)'),
      new FieldN('gvdt', '+ (dt)'),
      new FieldDate('TP', 'Termín pôrodu (TP)').yearFrom(yearAhead).onNextLine(),
      new FieldHtml('poznamka', 'poznamka').onNextLine(),
      new FieldHtml('zaver', 'záver').onNextLine(),
    ]),
  ),
  new Section('z-protetika', 'Protetika', '', [new FieldDate('datum', 'Pacient prácu prijal dňa')]),
  new Section('oku', 'Poukaz na okuliare/optickú pomôcku', '', [
    new FieldLabel('dod', 'pomôcka').onNextLine().heading(),
    searchAid('idpp', 'kód pomôcky'),
    searchAid('idps', 'kód pravá šošovka'),
    searchAid('idls', 'kód ľavá šošovka'),
    searchAid('idr', 'kód rám'),
    new FieldLabel('dod', 'okuliare do diaľky').onNextLine().heading(),
    new Field('vPd', 'PD(mm):', 'vzdialenosť zorníc').holds('fact'),
    new FieldLabel('vpravo', 'vpravo:').onNextLine(),
    new Field('vSPH', 'SPH:', 'sférické dioptrie').holds('fact'),
    new Field('vCyl', 'CYL:', 'cylinder dioptria').holds('fact'),
    new Field('vAx', 'AX:', 'os cylindra').holds('fact'),
    new Field('vPriz', 'PRIZMA:', 'prizma dioptria').holds('fact'),
    new Field('vPrizB', 'PRIZMA-B:', 'prizma báza').holds('fact'),
    new FieldLabel('vlavo', 'vľavo : ').onNextLine(),
    new Field('lSPH', 'SPH:', 'sférické dioptrie').holds('fact'),
    new Field('lCyl', 'CYL:', 'cylinder dioptria').holds('fact'),
    new Field('lAx', 'AX:', 'os cylindra').holds('fact'),
    new Field('lPriz', 'PRIZMA:', 'prizma dioptria').holds('fact'),
    new Field('lPrizB', 'PRIZMA-B:', 'prizma báza').holds('fact'),
    new FieldLabel('dodb', 'okuliare do blízka').onNextLine().heading(),
    new Field('vPdb', 'PD(mm):', 'vzdialenosť zorníc').holds('fact'),
    new FieldLabel('vpravob', 'vpravo:').onNextLine(),
    new Field('vSPHb', 'SPH:', 'sférické dioptrie').holds('fact'),
    new Field('vCylb', 'CYL:', 'cylinder dioptria').holds('fact'),
    new Field('vAxb', 'AX:', 'os cylindra').holds('fact'),
    new Field('vPrizb', 'PRIZMA:', 'prizma dioptria').holds('fact'),
    new Field('vPrizBb', 'PRIZMA-B:', 'prizma báza').holds('fact'),
    new FieldLabel('vlavob', 'vľavo : ').onNextLine(),
    new Field('lSPHb', 'SPH:', 'sférické dioptrie').holds('fact'),
    new Field('lCylb', 'CYL:', 'cylinder dioptria').holds('fact'),
    new Field('lAxb', 'AX:', 'os cylindra').holds('fact'),
    new Field('lPrizb', 'PRIZMA:', 'prizma dioptria').holds('fact'),
    new Field('lPrizBb', 'PRIZMA-B:', 'prizma báza').holds('fact'),
  ]),
  new Section('ko', 'Kontakt', '', [
    new FieldList(
      'typ',
      'Typ',
      '',
      choices(
        ['02', 'rodič'],
        ['01', 'manžel(ka)'],
        ['03', 'syn, dcéra'],
        ['Partner(ka)', 'partner(ka)'],
        ['Zákonny zástupca', 'zákonny zástupca'],
        ['98', 'príbuzný'],
        ['Zamestnávateľ', 'zamestnávateľ'],
        ['altudaje', 'alter. kontaktné údaje'],
      ),
    ),
    new Field('meno', 'Meno/Názov', 'zadávajte PRIEZVISKO ako prvé').holds('identity'),
    new Field('rc', 'RČ').holds('identity'),
    new Field('tel', 'Telefón').holds('identity'),
    new Field('email', 'Email').holds('identity'),
    new FieldSwitchX('extended', 'Rozširené'),
    new FieldHtml('adresa', 'Adresa').holds('identity').showIf(isAbove('extended', 0)).onNextLine(),
    new FieldHtml('poznamka', 'Poznámka').holds('identity').showIf(isAbove('extended', 0)),
  ]).validate(checkContact),
];
