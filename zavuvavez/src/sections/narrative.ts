import { Field } from '../field.ts';
import { FieldBool, FieldHtml, FieldList, FieldN } from '../fields.ts';
import { Section } from '../sections.ts';
import { choices } from './definitions.ts';

const birthDetails = 'ROK, spôsob pôrodu (vaginálny alebo cisársky rez), pohlavie dieťaťa , hmotnosť, dĺžka, Apgarovej skóre';

/** Findings, therapy and conclusions in free text. */
export const narrative = (): Section[] => [
  new Section('s', 'Subj.', '', [new FieldHtml()]).once(),
  new Section('o', 'Obj.', '', [new FieldHtml()]).once(),
  new Section('th', 'Th. / Liečba', 'Therapy / Liečba', [new FieldHtml()]).once(),
  new Section('to', 'TO', 'Terajšie ochorenie', [new FieldHtml('text')]).once().useLastValue(),
  new Section('so', 'SO', 'Sledované ochorenia', [new FieldHtml('text')]).once().useLastValue().lasting(),
  new Section('cp', 'Celkový popis', '', [new FieldHtml()]).once(),
  new Section('rf', 'Rizikové faktory', 'Rizikové faktory', [new FieldHtml('text')]).once().useLastValue().lasting(),
  new Section('z', 'Záver', '', [new FieldHtml()]).once(),
  new Section('dz', 'Diagnostický záver', '', [new FieldHtml()]).once().useLastValue(),
  new Section('du', 'Diagnostická úvaha', '', [new FieldHtml()]).once().useLastValue(),
  new Section('dt', 'Diéta', 'Odporúčaná diéta', [new FieldHtml()]),
  new Section('pi', 'Potravinová intolerancia', 'Potravinová intolerancia', [new FieldHtml()]).lasting(),
  new Section('op', 'Operácie', 'Zoznam operácií ktorým sa pacient absolvoval', [new FieldHtml()]).once().useLastValue().lasting(),
  new Section('ov', 'Objednať na vyšetrenia', 'zonam vyšetrení na ktoré je pacient objednaný', [new FieldHtml()]).once().useLastValue(),
  new Section('odp', 'Odporúčanie', 'Odporúčanie / Doporučenie', [new FieldHtml()]).once().searchKeywords('Doporučenie'),
];

const anamnesis = (code: string, title: string, keywords = title): Section =>
  new Section(code, code.toUpperCase(), title, [new FieldHtml('text')]).once().useLastValue().lasting().searchKeywords(keywords);

/** The patient's history, each domain in a section of its own. */
export const anamneses = (): Section[] => [
  new Section('pa', 'PA', 'rozhovor s pacientom', [new FieldHtml('text')]).once().useLastValue().searchKeywords('Priama anamnéza'),
  new Section('ra', 'RA', 'Rodinná anamnéza', [
    new FieldHtml('text'),
    new FieldBool(
      'kvo',
      'KV ochorenie v blízkej rodine',
      'zadajte "áno" ak v bolo blízkej rodine diagnostikované predčasné KVO u žien pred dovršením 65r alebo u mužov pred dovršením 55r',
    ),
  ])
    .once()
    .useLastValue()
    .lasting()
    .searchKeywords('Rodinná anamnéza'),
  anamnesis('oa', 'Osobná anamnéza'),
  anamnesis('la', 'Lieková anamnéza'),
  anamnesis('aa', 'Alergologická anamnéza', 'Alergologická anamnéza alergicka'),
  anamnesis('sa', 'Sociálna anamnéza'),
  new Section('ga', 'GA', 'Gynekologická anamnéza', [
    new FieldHtml('text'),
    new Field('prvamen', 'prvá menštruácia', 'dátum prvej menštruácie'),
    new FieldBool('pravidelnost', 'pravidelná', 'pravidelnosť menštruácie'),
    new FieldBool('bolest', 'bolestivá', 'bolestivosť menštruácie'),
    new Field('cyklus', 'cyklus', 'cyklus menštruácie'),
    new FieldN('menopauza', 'menopauza od(vek)', 'zadajte vek začiatku menopuazy'),
    new FieldN('potraty', 'potraty(počet)', 'zadajte počet spontanych potratov'),
    new FieldN('interrupcie', 'interrupcie(počet)', 'zadajte počet umelo prerušených tehotenstiev'),
    new Field('posinterrupcia', 'posledná interupcia', 'dátum poslednej interrupcie'),
    new FieldN('porody', 'pôrody(počet)', 'zadajte počet pôrodov'),
    new FieldHtml('porodydetail', 'pôrody(detail)', birthDetails).placeholder(birthDetails),
  ])
    .once()
    .useLastValue()
    .lasting()
    .searchKeywords('Gynekologická anamnéza'),
  anamnesis('ua', 'Urologická anamnéza'),
  anamnesis('gna', 'Genetická anamnéza'),
  anamnesis('da', 'Doplnková anamnéza'),
  anamnesis('ca', 'Cestovateľská anamnéza'),
  anamnesis('ea', 'Epidemiologická anamnéza'),
  new Section('ps', 'PS', 'Prítomný stav', [new FieldHtml('text')]).once().useLastValue().searchKeywords('Prítomný stav'),
  new Section('abol', 'Anamnéza bolesti', 'Anamnéza bolesti', [
    new Field('p', 'P', 'lokalizácia bolesti, kde Vás bolí?').onNextLine(),
    new Field('q', 'Q', 'kvalita bolesti, aká je to bolesť?').onNextLine(),
    new Field('r', 'R', 'vyžarovanie bolesti, šíri sa niekde?').onNextLine(),
    new FieldList(
      's',
      'S',
      'intenzita bolesti, aká silná je bolesť? Globálne skóre bolesti (rozpätie 0-10) je vypočítanou sumou zo zmien vo VAS, verbálnej stupnice a percentuálneho vyjadrenia úľavy bolesti.',
      choices('0', '1', '2', '3', '4', '5', '6', '7', '8', '9', '10'),
    )
      .holds('measured')
      .useLastValue(false)
      .onNextLine(),
    new Field('t', 'T', 'časové trvanie, je bolesť stála alebo sa mení?').onNextLine(),
    new FieldHtml('prov', 'Provokujúce faktory', 'Čo zhoršuje bolesť?').onNextLine(),
    new FieldHtml('ulava', 'Úľavové faktory', 'Čo zmierňuje bolesť? '),
  ])
    .once()
    .useLastValue()
    .searchKeywords('Provokujúce / Úľavové faktory'),
  new Section('indikacia', 'Indikácia', 'Indikácia vyšetrenia/výkonu', [new FieldHtml('text')]),
];
