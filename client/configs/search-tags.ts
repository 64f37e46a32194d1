import { environment } from '#configs/environment';

/** What can be searched from the search bar, and what is offered for typing. */

/** What choosing it writes into the query; then what is shown: the same, its parameter and a help text (HTML). */
export type SearchHint = readonly [snippet: string, shown: string, parameter: string, help: string];

export interface SearchTag {
  /** Makes the questions out of what is typed. */
  readonly engine: string;
  /** The name of the list on the server; null for what is searched on this computer. */
  readonly sourceId: string | null;
  readonly label: string;
  readonly hints?: readonly (keyof typeof searchHints)[];
}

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

/** All tags, in the order in which they are offered. */
export const tagsRegister: Readonly<Record<string, SearchTag>> = {
  zz: { engine: 'zz', sourceId: null, label: 'hľadaj v historii dekurzov', hints: ['history'] },
  tlac: { engine: 'tlac', sourceId: null, label: 'tlačové zostavy', hints: ['print'] },
  akcia: { engine: 'akcia', sourceId: null, label: 'akcie', hints: ['print'] },
  zdroj: { engine: 'zdroj', sourceId: null, label: 'zoznam zdrojov / zariadení' },
  vzor: { engine: 'vzor', sourceId: null, label: 'vzorové dekurzi', hints: ['template'] },
  maska: { engine: 'maska', sourceId: null, label: 'masky sekcií' },
  '?': { engine: 'special', sourceId: 'special', label: 'návody', hints: ['guide'] },
  skupina: { engine: 'skupina', sourceId: 'skupina', label: 'hľadaj užívateľskú skupinu', hints: ['group', 'star'] },
  pacient: { engine: 'pacient', sourceId: 'pacient', label: 'pacienti', hints: ['patient', 'star'] },
  kalendar: { engine: 'kalendar', sourceId: 'kalendar', label: 'kalendár', hints: ['calendar'] },
  mesto: { engine: 'mesto', sourceId: 'psc', label: 'mestá' },
  diagnoza: { engine: 'diagnoza', sourceId: 'diagnoza', label: 'diagnózy' },
  vykon: { engine: 'vykon', sourceId: 'vykon', label: 'výkony' },
  drg: { engine: 'drg', sourceId: 'drg', label: 'drg výkony' },
  lekar: { engine: 'lekar', sourceId: 'lekar', label: 'lekári', hints: ['doctor', 'star'] },
  ockovanie: { engine: 'ockovanie', sourceId: 'ockovanie', label: 'očkovanie', hints: ['star'] },
  octyp: { engine: 'octyp', sourceId: 'octyp', label: 'typ očkovania', hints: ['star'] },
  oczrusenie: { engine: 'oczrusenie', sourceId: 'oczrusenie', label: 'dôvod nevykonania očkovania', hints: ['star'] },
  alergen: { engine: 'alergen', sourceId: 'alergen', label: 'alergény', hints: ['star'] },
  reakcia: { engine: 'reakcia', sourceId: 'reakcia', label: 'Druhy nežiadúcich reakcií', hints: ['star'] },
  prejav: { engine: 'prejav', sourceId: 'prejav', label: 'Prejavy nežiadúcich reakcií', hints: ['star'] },
  merjednotka: { engine: 'merjednotka', sourceId: 'merjednotka', label: 'Merná jednotka zdravotníckej pomôcky', hints: ['star'] },
  cinnost: { engine: 'cinnost', sourceId: 'cinnost', label: 'činnosť', hints: ['star'] },
  choroba: { engine: 'choroba', sourceId: 'choroba', label: 'choroby', hints: ['star'] },
  odbornost: { engine: 'odbornost', sourceId: 'odbornost', label: 'odbornosť', hints: ['star'] },
  zameranie: { engine: 'zameranie', sourceId: 'zameranie', label: 'zameranie', hints: ['star'] },
  liek: { engine: 'liek', sourceId: 'liek', label: 'lieky', hints: ['drug', 'star'] },
  atc: { engine: 'atc', sourceId: 'atc', label: 'ATC' },
  lab: { engine: 'labvys', sourceId: 'labvys', label: 'laboratórne výsledky' },
  pzs: { engine: 'pzs', sourceId: 'pzs', label: 'PZS' },
  stat: { engine: '_md', sourceId: 'stat', label: 'štát' },
  pomocka: { engine: 'pomocka', sourceId: 'pomocka', label: 'pomôcka', hints: ['aid', 'star'] },
  potravina: { engine: 'potravina', sourceId: 'potravina', label: 'potravina' },
};

/** Tags that find nothing yet: whoever builds what they find takes them out here. */
const missing: readonly string[] = ['tlac', 'akcia', 'kalendar', ...(environment.kbHost ? [] : ['?'])];

/** These words behind "@" are tags. */
export const validSourceTags: readonly string[] = Object.keys(tagsRegister);
export const offeredTags: readonly string[] = validSourceTags.filter((tag) => !missing.includes(tag));
export const defaultTags: readonly string[] = ['pacient'];
