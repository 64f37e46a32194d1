/** What is offered for typing behind a tag. They come with the first list of hints. */

/** What choosing it writes into the query; then what is shown: the same, its parameter and a help text (HTML). */
export type SearchHint = readonly [snippet: string, shown: string, parameter: string, help: string];

export const searchHints = {
  star: [['*', '', 'hĺadaná fráza a *', 'pridaním hviezdy za frázu, meníte vyhľadavanie z <b>presnej zhody</b> na <b>začína s xxx*</b>']],
  print: [
    ['p=s,z,p,o ', 'p=s,z,p,o', 'priorita', 'Hľadaj záznamy s uvedenou prioritou (sekcia, záznam, pacient, ostatné)'],
    ['s=a,s ', 's=a,s', 'stav', 'ukáž vsetky záznamy vrátane skrytých'],
    ['s=s ', 's=s', 'stav', 'ukáž iba skryté záznamy'],
  ],
  history: [
    ['s=r,pl ', 's=r,pl', 'kód sekcie r,vv,vd', 'hľadaj iba v sekciách (recept, podaný liek)'],
    ['t=s ', 't=', 's', 'hľadaj iba v sekciách (automaticky predvyplnene pri stlačení Ctrl+Alt+Medzera v sekcii dekurzu)'],
    ['d=1tyzden ', 'd=', '1tyzden den|tyzden|mesiac|rok', 'časové vymedzenie vyhľadania (posledný tyždeň)'],
    ['d=1mesiac ', 'd=', '1mesiac den|tyzden|mesiac|rok', 'časové vymedzenie vyhľadania (posledný mesiac)'],
    ['t=d ', 't=', 'd', 'hľadaj iba v dekurzoch (základne správanie bez upresnenia)'],
    ['t=s,d ', 't=', 's,d', 'hľadaj v sekciach a dekurzoch '],
    ['v=normal,kompakt ', 'v=', 'normal,kompakt', 'kompakt - zjednoť duplicity, normal = ukáž všetky'],
  ],
  template: [
    ['vsetky=1 ', 'vsetky=', '1', 'zobrazovať aj skryté vzory'],
    ['stitky= ', 'stitky=', 'štítky oddelené čiarkou', 'hľadaj iba vzory označené štítkamy'],
  ],
  guide: [['ako hladat v navodoch', 'ako hladat v navodoch', '', 'vyberte túto frázu pre návod ako hladat v nápovede']],
  group: [['typ=', 'typ=', 'type', 'hľadanie podľa typu skupiny']],
  patient: [
    ['rc=', 'rc=', 'rodné číslo', 'hľadanie podľa rodného čísla pacienta'],
    ['kod=', 'kod=', 'IČP', 'hľadanie podľa Identifikátora pacienta'],
    ['mail=', 'mail=', 'email', 'hľadanie podľa emailu pacienta'],
    ['tel=', 'tel=', 'telefónne číslo', 'hľadanie podľa telefónneho kontaktu'],
    ['#znacka', '#', 'značka', 'hľadanie podľa políčka "Značky" (pozri demografické údaje pacienta)'],
  ],
  calendar: [
    ['kod=', 'kod=', 'kód pacienta', 'hľadanie podľa kódu pacienta'],
    ['rc=', 'rc=', 'RČ pacienta, stačia prvé 4 znaky', 'hľadanie podľa RČ pacienta'],
    ['?', '?', '', 'odporučiť termín objednania'],
  ],
  doctor: [
    ['mesto=', 'mesto=', 'meno mesta', 'hľadanie podľa mesta pôsobnosti'],
    ['odbor=', 'odbor=', 'kód odbornosti', 'hľadanie podľa kódu odbornosti'],
    ['psc=', 'psc=', 'meno PSČ', 'hľadanie podľa PSČ'],
    ['pzs=', 'pzs=', 'kód poskytovateľa', 'hľadanie podľa kód PZS'],
  ],
  drug: [
    ['500*', '500*', 'numerická hodnota objem plus *', 'hľadanie podľa objemu(500* ml,mg)'],
    ['atc=', 'atc=', 'názov alebo kód', 'hľadanie podľa ATC'],
    ['ul=', 'ul=', 'meno účinnej látky', 'hľadanie podľa účinnej látky'],
    ['gn=1', 'gn=', '1 alebo 0', '1=vyhľadá lieky s generickým predpisom, 0=vyradí ich'],
    ['indi=', 'indi=', 'meno skupiny', 'hľadanie podľa indikačnej skupiny napr. AMINOACIDA'],
    ['amb=1', 'amb=', '1', 'vyhľadá iba Ačkove lieky'],
    ['uhr=', 'uhr=', 'A|I|AS|V|S', 'spôsob úhrady lieku'],
    ['ol=', 'ol=', '1|0', '1 - lieky ktoré obsahujú očkovaciu látku'],
    ['kat=', 'kat=', '1|0', '1 - sú v zozname kategorizovaných liekov MZ SR, 0 - niesú'],
    ['dole=doplatok', 'dole=doplatok', '', 'zoradiť podľa doplatku, zostupne'],
    ['hore=doplatok', 'hore=doplatok', '', 'zoradiť podľa doplatku, vzostupne'],
    ['spoj=alebo', 'spoj=alebo', '', 'slová spojiť spojkou `alebo`'],
  ],
  aid: [['v=', 'v=', 'meno výrobcu', 'hľadanie podľa výrobcu pomôcky']],
} satisfies Readonly<Record<string, readonly SearchHint[]>>;
