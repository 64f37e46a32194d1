import { yearUntilNow } from 'shared/dates';
import { Field, OPEN_ON_HOTKEY } from '../field.ts';
import { FieldBool, FieldDate, FieldDateTime, FieldLabel, FieldList, FieldN, FieldSearch, FieldSwitchX } from '../fields.ts';
import { Section } from '../sections.ts';
import { choices, isAbove, isChosen } from './definitions.ts';

const isInfant = isAbove('dieta_1rok', 0);
const policeCame = isChosen('policia', 1);
const hasMarks = isChosen('posmrtne_skvrny', 1);
const isStiff = isChosen('posmrtna_stuhnutost', 1);
const isDecaying = isChosen('hnilobne_zmeny', 1);
const isInjured = isChosen('znamky_zranenia', 1);

/** What official forms ask about a person, and the examination of a dead body. */
export const death = (): Section[] => [
  new Section('b-rd', 'Rozšírené demografické údaje', '', [
    new Field('rodne_priezvisko', 'Rodné priezvisko').holds('identity'),
    new FieldList(
      'stav',
      'Stav',
      '',
      choices(['1', 'slobodný(-á)'], ['2', 'ženatý,vydatá'], ['3', 'rozvedený(-á)'], ['4', 'ovdovený(-á)']),
    ).holds('identity'),
    new Field(
      'rc_partnera',
      'Rodné číslo manžela(-ky)',
      '(ak nie je možné zistiť,treba vykonštruovať prvých šesť miest z dátumu narodenia)',
    ).holds('identity'),
    new FieldList(
      'vzdelanie',
      'Dosiahnuté vzdelanie',
      '',
      choices(['1', 'základné'], ['2', 'stredné'], ['3', 'bez maturity'], ['4', 'stredné s maturitou'], ['5', 'vysokoškolské']),
    ).holds('identity'),
    new Field('zamestnanie', 'Zamestnávateľ/Zamestnanie', '(hlavné alebo posledne vykonávané)').holds('identity'),
    new Field('miesto_narodenia', 'Miesto narodenia', '(okres,obec),u cudzincov uveďte len štát').holds('identity'),
    new Field('narodnost', 'Národnosť', 'uveďte slovom').holds('identity'),
    new Field('obcianstvo', 'Štátne občianstvo', 'uveďte slovom').holds('identity'),
    new Field('okres', 'Okres').holds('identity'),
    new Field('mesto_rozsirene', 'Mestská časť (iba pre Bratislavu a Košice)').holds('identity'),
  ]),
  new Section('u-umrtie', 'Udalosť úmrtia', '', [
    new FieldLabel('sprava', 'Informácie potrebné pre Úmrtný list').heading(),
    new FieldBool('hlasenie_SU', 'Hlásenie pre ŠÚ SR'),
    new FieldBool('nebezpecna_choroba', 'Úmrtie na nebezpečnú chorobu'),
    new FieldDateTime('umrtie_datetime', 'Dátum úmrtia (zadajte aj čas)').yearFrom(yearUntilNow).onNextLine(),
    new Field('umrtie_adresa', 'Štát,okres a obec úmrtia (nájdenia mŕtvoly)').holds('identity'),
    new Field('umrtie_miesto', 'Miesto úmrtia', '(doma, v nemocnici, zariadenie pre dlhodobo chorých, na ulici, pri preprave, iné)').holds(
      'text',
    ),
    new FieldBool('spopolnenie', 'Pohreb spopolnením sa povoľuje').onNextLine(),
    new FieldSearch('spopolnenie_kde', 'V (mesto)', '', ['psc'], '@mesto '),
    new FieldDate('spopolnenie_date', 'Dňa'),
    new FieldBool('prevoz', 'Prevoz na pochovanie sa povoľuje').onNextLine(),
    new FieldSearch('prevoz_kde', 'V (mesto)', '', ['psc'], '@mesto '),
    new FieldDate('prevoz_date', 'Dňa'),
    new FieldBool('dieta_1rok', 'Ide o dieťa mladšie ako jeden rok? ').onNextLine(),
    new FieldN('dieta_dlzka_zivota', 'Pri umrti do 24h zadajte dĺžku života', 'U starších detí vpíšte "99"').showIf(isInfant),
    new FieldList('dieta_kde', 'Kde nastalo umrtie', '', choices(['1', 'v ústave'], ['2', 'doma'], ['3', 'inde'])).showIf(isInfant),
    new FieldN('dieta_hmotnost', 'Pôrodna hmotnosť (v gramoch)').showIf(isInfant),
    new FieldList('dieta_otec', 'Bol otec dieťaťa manželom matky', '', choices(['1', 'áno'], ['2', 'nie'])).showIf(isInfant),
    new FieldLabel('priciny', 'Úmrtný list - Príčina smrti podľa klinického nálezu').heading(),
    new FieldSearch('pricina_I_a', 'I. a) choroba(stav),ktorá(-ý) priamo privodila(-li)smrť', '', ['diagnoza'], '@diagnoza ').setAutoOpen(
      OPEN_ON_HOTKEY,
    ),
    new FieldSearch('pricina_I_b', 'I. b) predchádzajúce príčiny', '', ['diagnoza'], '@diagnoza ').onNextLine().setAutoOpen(OPEN_ON_HOTKEY),
    new FieldSearch('pricina_I_c', 'I. c) prvotná príčina', '', ['diagnoza'], '@diagnoza ').onNextLine().setAutoOpen(OPEN_ON_HOTKEY),
    new FieldSearch('pricina_II', 'II. iné závažné chorobné stavy a zmeny', '', ['diagnoza'], '@diagnoza ')
      .onNextLine()
      .setAutoOpen(OPEN_ON_HOTKEY),
    new FieldList(
      'pricina_III',
      'III. Išlo o ',
      '',
      choices(['1', 'pracovný úraz'], ['2', 'náhodný úraz'], ['3', 'vraždu'], ['4', 'samovraždu']),
    ).onNextLine(),
    new Field('pricina_III_popis', 'Mechanizmus smrti').holds('fact'),
    new Field('pricina_III_kod', 'Kód').holds('fact'),
    new Field('prehliadka_kde', 'Miesto prehliadky').holds('identity'),
    new FieldDateTime('prehliadka_datetime', 'Deň,mesiac,rok a hodina prehliadky').yearFrom(yearUntilNow),
    new FieldList(
      'lekar_navrh',
      'Návrh prehliadajúceho lekára',
      '',
      choices(
        'Pohreb do zeme podľa smerníc MZ',
        'Pohreb spopolnením podľa smerníc MZ',
        'Doporučujem lekársku pitvu',
        'Doporučujem súdno-lekársku pitvu',
      ),
    ),
    new FieldLabel('sprava', 'Informácie potrebné pre správu o\u00a0prehliadke mŕtveho tela').heading(),
    new Field('anamneza_a_okolnosti', 'Anamnéza a\u00a0okolnosti smrti').holds('fact'),
    new FieldList('policia', 'Polícia', '', choices(['1', 'prítomná'], ['2', 'neprítomna'])).onNextLine(),
    new Field('policia_utvar', 'Útvar').holds('identity').showIf(policeCame),
    new Field('policia_meno', 'Meno').holds('identity').showIf(policeCame),
    new Field('policia_kontakt', 'Kontakt').holds('identity').showIf(policeCame),
    new Field('miesto_nalezu', 'Popis miesta nálezu mŕtvoly', '(byt – typ vykurovania, ulica, poloha tela, stopy krvi)')
      .holds('fact')
      .onNextLine(),
    new Field('miesto_predmety', 'Predmety nájdené pri mŕtvole', '(lieky, fľaše s\u00a0neznámym obsahom, zbrane, škrtidlo)').holds('fact'),
    new FieldBool('odoslane_pitva', 'Odoslané na pitvu'),
    new Field('odovzdane_predmety', 'Odovzdané (komu)').holds('identity'),
    new Field('satstvo_popis', 'Popis šatstva, obsah vreciek (poškodenie, odtlačky)').holds('fact').onNextLine(),
    new Field('cennosti', 'Cennosti').holds('fact'),
    new Field('odovzdane_cennosti', 'Odovzdané (komu)').holds('identity'),
    new FieldList('posmrtne_skvrny', 'Posmrtné škvrny', '', choices(['1', 'prítomné'], ['2', 'neprítomné'])).onNextLine(),
    new Field('posmrtne_skvrny_farba', 'Farba').holds('text').showIf(hasMarks),
    new Field('posmrtne_skvrny_lokalizacia', 'Lokalizácia').holds('text').showIf(hasMarks),
    new FieldList(
      'posmrtne_skvrny_vzhlad',
      'Vzhľad',
      '',
      choices(['1', 'ostrovčekovité'], ['2', 'začínajú splývať'], ['3', 'difúzne splývajú']),
    ).showIf(hasMarks),
    new FieldList(
      'posmrtne_skvrny_vytlacitelnost',
      'Vytlačiteľnosť',
      '',
      choices(['1', 'ľahko'], ['2', 'ťažšie'], ['3', 'veľmi ťažko'], ['4', 'nevytlačiteľné']),
    ).showIf(hasMarks),
    new FieldList('posmrtna_stuhnutost', 'Posmrtná stuhnutosť', '', choices(['1', 'prítomná'], ['2', 'neprítomná'])).onNextLine(),
    new FieldList(
      'posmrtna_stuhnutost_zuvacie',
      'Žuvacie svalstvo',
      '',
      choices(['1', 'slabo vyvinutá'], ['2', 'plne vyvinutá'], ['3', 'vymiznutá']),
    ).showIf(isStiff),
    new FieldList(
      'posmrtna_stuhnutost_horne',
      'Horné končatiny',
      '',
      choices(['1', 'slabo vyvinutá'], ['2', 'plne vyvinutá'], ['3', 'vymiznutá']),
    ).showIf(isStiff),
    new FieldList(
      'posmrtna_stuhnutost_dolne',
      'Dolné končatiny',
      '',
      choices(['1', 'slabo vyvinutá'], ['2', 'plne vyvinutá'], ['3', 'vymiznutá']),
    ).showIf(isStiff),
    new FieldList('hnilobne_zmeny', 'Hnilobné zmeny', '', choices(['1', 'prítomné'], ['2', 'neprítomné'])).onNextLine(),
    new FieldSwitchX('hnilobne_zmeny_hlava', 'hlava').showIf(isDecaying),
    new FieldSwitchX('hnilobne_zmeny_krk', 'krk').showIf(isDecaying),
    new FieldSwitchX('hnilobne_zmeny_hrudnik', 'hrudník').showIf(isDecaying),
    new FieldSwitchX('hnilobne_zmeny_brucho', 'brucho').showIf(isDecaying),
    new FieldSwitchX('hnilobne_zmeny_chrbat', 'chrbát').showIf(isDecaying),
    new FieldSwitchX('hnilobne_zmeny_HK', 'HK').showIf(isDecaying),
    new FieldSwitchX('hnilobne_zmeny_DK', 'DK').showIf(isDecaying),
    new FieldSwitchX('hnilobne_zmeny_zelene_sfarbenie_koze', 'zelené sfarbenie kože').showIf(isDecaying),
    new FieldSwitchX('hnilobne_zmeny_vyznacena_cievna_kresba', 'vyznačená cievna kresba').showIf(isDecaying),
    new FieldSwitchX('hnilobne_zmeny_pluzgiere', 'pľuzgiere').showIf(isDecaying),
    new FieldSwitchX('hnilobne_zmeny_odlucovanie_pokozky', 'odlučovanie pokožky').showIf(isDecaying),
    new FieldSwitchX('hnilobne_zmeny_vytok_hnilobnej_tekutiny', 'výtok hnilobnej tekutiny z\u00a0úst a\u00a0nosa').showIf(isDecaying),
    new FieldSwitchX('hnilobne_zmeny_uvonovanie_vlasov', 'uvoľňovanie vlasov, ochlpenia, nechtov').showIf(isDecaying),
    new FieldSwitchX('hnilobne_zmeny_pritomnost_vajicok', 'prítomnosť vajíčok, lariev hmyzu').showIf(isDecaying),
    new FieldSwitchX('hnilobne_zmeny_mumifikacia', 'mumifikácia').showIf(isDecaying),
    new FieldSwitchX('hnilobne_zmeny_zmydlovatenie', 'zmydlovatenie').showIf(isDecaying),
    new FieldList('znamky_zranenia', 'Známky zranenia', '', choices(['1', 'prítomné'], ['2', 'neprítomné'])).onNextLine(),
    new FieldSwitchX('znamky_zranenia_hlava', 'hlava').showIf(isInjured),
    new FieldSwitchX('znamky_zranenia_krk', 'krk').showIf(isInjured),
    new FieldSwitchX('znamky_zranenia_hrudnik', 'hrudník').showIf(isInjured),
    new FieldSwitchX('znamky_zranenia_brucho', 'brucho').showIf(isInjured),
    new FieldSwitchX('znamky_zranenia_chrbat', 'chrbát').showIf(isInjured),
    new FieldSwitchX('znamky_zranenia_HK', 'HK').showIf(isInjured),
    new FieldSwitchX('znamky_zranenia_DK', 'DK').showIf(isInjured),
    new Field('znamky_zranenia_popis', 'Stručný popis').holds('fact').showIf(isInjured),
    new Field('pricina_smrti', 'Príčina smrti').holds('fact').onNextLine(),
  ]).appendSection('b-rd'),
];
