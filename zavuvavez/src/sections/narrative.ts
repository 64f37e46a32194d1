import { Field, FieldBool, FieldHtml, FieldList, FieldN } from '../fields.ts';
import { Section } from '../sections.ts';

export const narrative = (): Section[] => [
  new Section('s', 'Subj.', '', [new FieldHtml('', '', '')]),
  new Section('o', 'Obj.', '', [new FieldHtml('', '', '')]),
  new Section('th', 'Th. / Liečba', 'Therapy / Liečba', [new FieldHtml('', '', '')]),
  new Section('to', 'TO', 'Terajšie ochorenie', [new FieldHtml('text', '', '')]),
  new Section('so', 'SO', 'Sledované ochorenia', [new FieldHtml('text', '', '')]),
  new Section('cp', 'Celkový popis', '', [new FieldHtml('', '', '')]),
  new Section('rf', 'Rizikové faktory', 'Rizikové faktory', [new FieldHtml('text', '', '')]),
  new Section('z', 'Záver', '', [new FieldHtml('', '', '')]),
  new Section('dz', 'Diagnostický záver', '', [new FieldHtml('', '', '')]),
  new Section('du', 'Diagnostická úvaha', '', [new FieldHtml('', '', '')]),
  new Section('dt', 'Diéta', 'Odporúčaná diéta', [new FieldHtml('', '', '')]),
  new Section('pi', 'Potravinová intolerancia', 'Potravinová intolerancia', [new FieldHtml('', '', '')]),
  new Section('op', 'Operácie', 'Zoznam operácií ktorým sa pacient absolvoval', [new FieldHtml('', '', '')]),
  new Section('ov', 'Objednať na vyšetrenia', 'zonam vyšetrení na ktoré je pacient objednaný', [new FieldHtml('', '', '')]),
  new Section('odp', 'Odporúčanie', 'Odporúčanie / Doporučenie', [new FieldHtml('', '', '')]),
];

export const anamneses = (): Section[] => [
  new Section('pa', 'PA', 'rozhovor s pacientom', [new FieldHtml('text', '', '')]),
  new Section('ra', 'RA', 'Rodinná anamnéza', [
    new FieldHtml('text', '', ''),
    new FieldBool(
      'kvo',
      'KV ochorenie v blízkej rodine',
      'zadajte "áno" ak v bolo blízkej rodine diagnostikované predčasné KVO u žien pred dovršením 65r alebo u mužov pred dovršením 55r',
    ),
  ]),
  new Section('oa', 'OA', 'Osobná anamnéza', [new FieldHtml('text', '', '')]),
  new Section('la', 'LA', 'Lieková anamnéza', [new FieldHtml('text', '', '')]),
  new Section('aa', 'AA', 'Alergologická anamnéza', [new FieldHtml('text', '', '')]),
  new Section('sa', 'SA', 'Sociálna anamnéza', [new FieldHtml('text', '', '')]),
  new Section('ga', 'GA', 'Gynekologická anamnéza', [
    new FieldHtml('text', '', ''),
    new Field('prvamen', 'prvá menštruácia', 'dátum prvej menštruácie'),
    new FieldBool('pravidelnost', 'pravidelná', 'pravidelnosť menštruácie'),
    new FieldBool('bolest', 'bolestivá', 'bolestivosť menštruácie'),
    new Field('cyklus', 'cyklus', 'cyklus menštruácie'),
    new FieldN('menopauza', 'menopauza od(vek)', 'zadajte vek začiatku menopuazy'),
    new FieldN('potraty', 'potraty(počet)', 'zadajte počet spontanych potratov'),
    new FieldN('interrupcie', 'interrupcie(počet)', 'zadajte počet umelo prerušených tehotenstiev'),
    new Field('posinterrupcia', 'posledná interupcia', 'dátum poslednej interrupcie'),
    new FieldN('porody', 'pôrody(počet)', 'zadajte počet pôrodov'),
    new FieldHtml(
      'porodydetail',
      'pôrody(detail)',
      'ROK, spôsob pôrodu (vaginálny alebo cisársky rez), pohlavie dieťaťa , hmotnosť, dĺžka, Apgarovej skóre',
    ),
  ]),
  new Section('ua', 'UA', 'Urologická anamnéza', [new FieldHtml('text', '', '')]),
  new Section('gna', 'GNA', 'Genetická anamnéza', [new FieldHtml('text', '', '')]),
  new Section('da', 'DA', 'Doplnková anamnéza', [new FieldHtml('text', '', '')]),
  new Section('ca', 'CA', 'Cestovateľská anamnéza', [new FieldHtml('text', '', '')]),
  new Section('ea', 'EA', 'Epidemiologická anamnéza', [new FieldHtml('text', '', '')]),
  new Section('ps', 'PS', 'Prítomný stav', [new FieldHtml('text', '', '')]),
  new Section('abol', 'Anamnéza bolesti', 'Anamnéza bolesti', [
    new Field('p', 'P', 'lokalizácia bolesti, kde Vás bolí?'),
    new Field('q', 'Q', 'kvalita bolesti, aká je to bolesť?'),
    new Field('r', 'R', 'vyžarovanie bolesti, šíri sa niekde?'),
    new FieldList(
      's',
      'S',
      'intenzita bolesti, aká silná je bolesť? Globálne skóre bolesti (rozpätie 0-10) je vypočítanou sumou zo zmien vo VAS, verbálnej stupnice a percentuálneho vyjadrenia úľavy bolesti.',
    ),
    new Field('t', 'T', 'časové trvanie, je bolesť stála alebo sa mení?'),
    new FieldHtml('prov', 'Provokujúce faktory', 'Čo zhoršuje bolesť?'),
    new FieldHtml('ulava', 'Úľavové faktory', 'Čo zmierňuje bolesť? '),
  ]),
];
