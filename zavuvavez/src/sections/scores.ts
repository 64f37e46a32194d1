import type { PatientRecord } from 'shared/records';
import { getAge } from 'shared/time-helper';
import type { CalcFn, Field } from '../field.ts';
import { FieldHtml, FieldLabel, FieldN, FieldSwitch, FieldSwitchLogical } from '../fields.ts';
import { Section } from '../sections.ts';
import { choices, held, searchDiagnosis } from './definitions.ts';

/** The ids are the points that an answer counts for. */
const yesOrNo = choices([1, 'áno'], [0, 'nie']);
const patientOf = (field: Field) => field.getAppData('currentPatient')() as PatientRecord | null | undefined;

const ageGroup = () =>
  new FieldSwitch('vek', 'Vek', '', choices([2, '>= 75r'], [1, '>= 65r'], [0, '<= 64r'])).holds('person').setDefault((field: Field) => {
    const { birthDate } = patientOf(field) ?? {};
    if (!birthDate) return undefined;
    const age = getAge(new Date(birthDate));
    return age >= 75 ? 2 : age >= 65 ? 1 : 0;
  });
const sex = () =>
  new FieldSwitch('pohlavie', 'Pohlavie', '', choices([1, 'Žena'], [0, 'Muž'])).holds('person').setDefault((field: Field) => {
    const { gender } = patientOf(field) ?? {};
    return gender ? Number(gender === 'female') : undefined;
  });

/** Adds the points of the answers up. A field named twice counts twice. */
const pointsOf =
  (...names: readonly string[]): CalcFn =>
  (values) =>
    names.reduce((sum, name) => sum + (Number(held(values, name)) || 0), 0);
/** A locked field with the sum. */
const total = (name: string, title: string, ...names: readonly string[]) =>
  new FieldN(name, title)
    .setLock()
    .setDefault(0)
    .setCalc([...new Set(names)], pointsOf(...names));

const printedIndications = 'uveďte konkrétnu indikáciu z prehľadu indikácií - viď v tlači';

/** Forms that add up points, and the protocol of hypertension. */
export const scores = (): Section[] => [
  new Section('t-stratifikacia-cmp', 'Stratifikácia CMP', '', [
    ageGroup(),
    sex(),
    new FieldSwitchLogical('hypertenzia', 'Hypertenzia  (aj v anamnéze a liečbe)'),
    new FieldSwitchLogical('diabet', 'Diabetik'),
    new FieldSwitch('prekonana_cmp', 'Prekonaná cievna mozgová príhoda', '', choices([2, 'áno'], [0, 'nie'])).setDefault(0),
    new FieldSwitchLogical('srdcove_zlyhavanie', 'Srdcové zlyhávanie (aj v anamnéze a liečbe)'),
    new FieldSwitchLogical('ateroskleroza', 'Ateroskleróza iných tepien (srdce, končatiny, aorta) '),
    total('pocet', 'Spolu počet bodov', 'vek', 'pohlavie', 'hypertenzia', 'diabet', 'prekonana_cmp', 'srdcove_zlyhavanie', 'ateroskleroza'),
  ]).lasting('fact'),
  new Section('entev', 'Enterálna výživa', '', [
    new FieldLabel('I', 'I. POTVRDENIE RIZIKA A VÝVOJA MALNUTRÍCIE').onNextLine().heading(),
    new FieldSwitch(
      'nph',
      'Nechcený pokles hmotnosti',
      'a) za mesiac o 5 % (seniori o 3 % ) alebo b) pokles hmotnosti za 6 mesiacov o 10 %',
      yesOrNo,
    ).onNextLine(),
    new FieldSwitch('zp35', 'Znížený príjem o 35 % z plnej dávky', '', yesOrNo).onNextLine(),
    new FieldLabel('av', 'Antropometrické vyšetrenie').onNextLine(),
    new FieldSwitch('av1', 'Chodiaci pacienti BMI < 19', '', yesOrNo).onNextLine(),
    new FieldSwitch('av2', 'Ležiaci pacienti, Obvod dominantného ramena v cm Muži < 26, Ženy < 24', '', yesOrNo).onNextLine(),
    new FieldSwitch('av3', 'Dialyzovaní pacienti BCM, FTI a/alebo LTI pod pásmom optima', '', yesOrNo).onNextLine(),
    total('pocetI', 'Skóre sekcie I.', 'nph', 'zp35', 'av1', 'av2', 'av3').onNextLine(),
    new FieldHtml('kzns', 'Klinické zhodnotenie nutričného stavu').holds('text').onNextLine(),
    searchDiagnosis('dg', 'Klinická diagnóza').onNextLine(),
    new FieldLabel('II', 'II. INDIKÁCIE AMBULANTNEJ ENTERÁLNEJ VÝŽIVY PRI POTVRDENÍ RIZIKA A VÝVOJA MALNUTRÍCIE').onNextLine().heading(),
    new FieldSwitch('i1', '1. Znížený príjem potravy', printedIndications, yesOrNo).onNextLine(),
    new FieldSwitch('i2', '2. Poruchy pasáže (', printedIndications, yesOrNo).onNextLine(),
    new FieldSwitch('i3', '3. Zvýšené nutričné požiadavky', printedIndications, yesOrNo).onNextLine(),
    new FieldSwitch('i4', '4. Zvýšené straty proteínov', printedIndications, yesOrNo).onNextLine(),
    new FieldSwitch('i5', '5. Poruchy trávenia a vstrebávania', printedIndications, yesOrNo).onNextLine(),
    new FieldSwitch('i6', '6. Poruchy metabolizmu', printedIndications, yesOrNo).onNextLine(),
    total('pocetII', 'Skóre sekcií I. a II.', 'pocetI', 'i1', 'i2', 'i3', 'i4', 'i5', 'i6').onNextLine(),
    new FieldSwitch('np', 'Nutričná podpora', '', yesOrNo).onNextLine(),
    new FieldSwitch('pev', 'Plná enterálna výživa', '', yesOrNo).onNextLine(),
  ]).lasting('fact'),
  new Section('cha2ds2vacs', 'CHA₂DS₂-VASc Score pre riziko atrterialného fibrilačného infarktu', '', [
    new FieldLabel('II', 'CHA₂DS₂-VASc Score pre riziko atrterialného fibrilačného infarktu').onNextLine().heading(),
    ageGroup(),
    sex(),
    new FieldSwitch('i1', 'Kongestívne srdcové zlyhávanie/dysfunkcia ľavej komory', '', yesOrNo).onNextLine(),
    new FieldSwitch('i2', 'Hypertenzia', '', yesOrNo).onNextLine(),
    new FieldSwitch('i3', 'Cievna mozgová príhoda/TIA/tromboembolizmus', '', yesOrNo).onNextLine(),
    new FieldSwitch('i4', 'Cievne ochorenie', '', yesOrNo).onNextLine(),
    new FieldSwitch('i5', 'Diabetes mellitus', '', yesOrNo).onNextLine(),
    new FieldSwitch('i6', '6. Poruchy metabolizmu', printedIndications, yesOrNo).onNextLine(),
    // A previous stroke counts two points, disorders of metabolism none.
    total('pocetII', 'Skóre sekcií I. a II.', 'vek', 'pohlavie', 'i1', 'i2', 'i3', 'i3', 'i4', 'i5').onNextLine(),
  ]).lasting('fact'),
  new Section('t-hypertenzia', 'Protokol o Diagnostike a Liečbe Hypertenzie', '', [
    new FieldHtml(
      'ra',
      'Rodinná anamnéza',
      'výskyt hypertenzie, ochorení srdco-cievneho aparátu, predčasné úmrtia v rodine, výskyt IM, obezity, dyslipoproteinémie,  metabol. sy, DM, iné ...',
    )
      .holds('fact')
      .onNextLine(),
    new FieldHtml('oa', 'Osobná anamnéza').holds('fact'),
    new FieldHtml('ea', 'Epidemiologická anamnéza').holds('fact'),
    new FieldHtml('ekg', 'Popis EKG').holds('fact'),
    new FieldHtml('rizikove_faktory', 'Prítomnosť rizikových faktorov').holds('fact'),
    new FieldHtml('komplikacie', 'Pridružené komplikácie').holds('fact'),
    new FieldHtml('vyhodnotenie_lab', 'Vyhodnotenie laboratórnych výsledkov').holds('fact'),
    new FieldHtml('zaver', 'Záver vyšetrenia').holds('text'),
    new FieldHtml('doterajsia_liecba', 'Doterajšia liečba').holds('fact'),
    new FieldHtml('odporucenie', 'Odporučenie ďalšej liečby').holds('text'),
    new FieldHtml('stravovanie', 'Zásady stravovania').holds('text'),
    new FieldHtml('pohyb', 'Pohybová aktivita').holds('text'),
    new FieldHtml('behaviouralne', 'Behaviorálne odporúčania').holds('text'),
    new FieldHtml('ine', 'Iné').holds('text'),
  ]).appendSection('zfp'),
];
