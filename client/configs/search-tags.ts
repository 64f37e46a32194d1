/** What can be searched from the search bar. */

export interface SearchTag {
  /** Makes the questions out of what is typed. */
  readonly engine: string;
  /** The name of the list on the server; null for what is searched on this computer. */
  readonly sourceId: string | null;
  readonly label: string;
  readonly hints?: readonly (keyof typeof import('#configs/search-hints').searchHints)[];
}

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

/** These words behind "@" are tags. */
export const validSourceTags: readonly string[] = Object.keys(tagsRegister);
export const defaultTags: readonly string[] = ['pacient'];
