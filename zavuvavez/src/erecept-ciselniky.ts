/** The code lists by which the national e-prescription service takes a structured dosage. */

export interface CodeItem {
  /** The code; empty in the row that asks for a choice. */
  readonly id: string;
  readonly label: string;
}

export interface DosageType extends CodeItem {
  /** The letter of the label that chooses it with Alt. */
  readonly hotkey: string;
}

export const csTypDavkovania: readonly DosageType[] = [
  { id: 'PEV', label: 'pevne stanovené dávkovanie', hotkey: 's' },
  { id: 'VAR', label: 'variabilné dávkovanie', hotkey: 'v' },
  { id: 'AMM', label: 'ad manus medici', hotkey: 'm' },
  { id: 'DOP', label: 'podľa odporúčania', hotkey: 'o' },
  { id: 'ROZ', label: 'podľa rozpisu', hotkey: 'r' },
  { id: 'RAD', label: 'dľa rady', hotkey: 'd' },
];

export const csPeriodaDavkovania: readonly CodeItem[] = [
  { id: '', label: 'vyberte hodnotu zo zoznamu' },
  { id: 'D', label: 'denne' },
  { id: 'D2', label: 'denne /so, ne ex/' },
  { id: 'OB', label: 'obdeň' },
  { id: '3D', label: 'každé 3 dni' },
  { id: '1T', label: '1x tyzdenne' },
  { id: '2T', label: '2x tyzdenne' },
  { id: '3T', label: '3x tyzdenne' },
  { id: 'M', label: 'mesacne' },
  { id: 'J', label: 'jednorazovo' },
  { id: 'P', label: 'podľa potreby' },
];

export const csSposobPodania: readonly CodeItem[] = [
  { id: '', label: 'vyberte hodnotu zo zoznamu' },
  { id: 'PO', label: 'perorálne' },
  { id: 'LO', label: 'lokálne' },
  { id: 'RE', label: 'rektálne' },
  { id: 'VA', label: 'vaginálne' },
  { id: 'SC', label: 'subkutánne (s.c.)' },
  { id: 'IV', label: 'intravenózne (i.v.)' },
  { id: 'IM', label: 'intramuskulárne (i.m.)' },
  { id: 'SL', label: 'sublingválne (pod jazyk)' },
  { id: 'IN', label: 'inhalačne' },
  { id: 'TD', label: 'transdermálne' },
  { id: 'IE', label: 'iná cesta podania' },
];

/** The blank before the first label keeps it first when the list is sorted by label. */
export const csJednotkaDavkovania: readonly CodeItem[] = [
  { id: '', label: ' vyberte hodnotu zo zoznamu' },
  { id: 'AMP', label: 'ampula(e)' },
  { id: 'APL', label: 'aplikácia(e)/dávka(y)' },
  { id: 'CAP', label: 'čapík(y)' },
  { id: 'DIE', label: 'dielik(y)' },
  { id: 'DRG', label: 'dražé' },
  { id: 'GLOB', label: 'globulka(e)' },
  { id: 'INF', label: 'infúzia(e)' },
  { id: 'INH', label: 'inhalácia' },
  { id: 'INJE', label: 'injekcia(e)' },
  { id: 'JED', label: 'jednotka(y)' },
  { id: 'KAP', label: 'kapsula(e)' },
  { id: 'KAV', label: 'lyžička(y) kávová(é)' },
  { id: 'KVA', label: 'kvapka(y)' },
  { id: 'LYZ', label: 'lyžica(e) polievková(é)' },
  { id: 'MG', label: 'miligram(y)' },
  { id: 'ML', label: 'mililiter(tre)' },
  { id: 'NAP', label: 'náplasť(e)' },
  { id: 'OBV', label: 'obväz(y)' },
  { id: 'ODM', label: 'odmerka(y)' },
  { id: 'STR', label: 'strek(y)' },
  { id: 'TAB', label: 'tableta(y)' },
  { id: 'VDY', label: 'strek(y)/vdych(y)' },
  { id: 'VRE', label: 'vrecko(á)' },
];

export const csZakladnaLiekovaForma: readonly CodeItem[] = [
  { id: '', label: 'vyberte hodnotu zo zoznamu' },
  { id: 'ADD', label: 'additívum' },
  { id: 'AER', label: 'aerodisperzia' },
  { id: 'CIF', label: 'koncentrát' },
  { id: 'CON', label: 'koncentrát' },
  { id: 'CPS', label: 'kapsula' },
  { id: 'CRM', label: 'krém' },
  { id: 'EMP', label: 'náplasť' },
  { id: 'EMU', label: 'emulzia' },
  { id: 'FLM', label: 'orodispergovateľný film' },
  { id: 'GEL', label: 'gél' },
  { id: 'GLO', label: 'globula' },
  { id: 'GRA', label: 'granulát' },
  { id: 'GRO', label: 'granulát' },
  { id: 'GRU', label: 'granulát' },
  { id: 'GTE', label: 'kvapky' },
  { id: 'GTO', label: 'kvapky' },
  { id: 'GTT', label: 'kvapky' },
  { id: 'IMP', label: 'implantát' },
  { id: 'INJ', label: 'injekcia' },
  { id: 'INT', label: 'instilácia' },
  { id: 'KIT', label: 'súprava' },
  { id: 'LIF', label: 'rozpúštadlo' },
  { id: 'LIG', label: 'obväz' },
  { id: 'LIQ', label: 'kvapalina' },
  { id: 'LOT', label: 'loción' },
  { id: 'LUM', label: 'lak' },
  { id: 'LYO', label: 'lyofilizát' },
  { id: 'PLC', label: 'prášok' },
  { id: 'PLO', label: 'prášok' },
  { id: 'PLQ', label: 'prášok' },
  { id: 'PLU', label: 'prášok' },
  { id: 'PLV', label: 'prášok' },
  { id: 'PST', label: 'pasta' },
  { id: 'SHP', label: 'šampón' },
  { id: 'SIR', label: 'sirup' },
  { id: 'SOL', label: 'roztok' },
  { id: 'SPM', label: 'pena' },
  { id: 'SUP', label: 'čapík' },
  { id: 'SUS', label: 'suspenzia' },
  { id: 'TBL', label: 'tablety' },
  { id: 'TCT', label: 'tinktúra' },
  { id: 'UNG', label: 'masť' },
  { id: 'VAP', label: 'vodná para na inhaláciu' },
];

/** The dosing units of each basic form, by their codes; "-" is no unit, a star marks the form's default. */
const unitsOfForms = {
  ADD: 'AMP APL JED KAV KVA ML -* ODM LYZ STR VRE',
  AER: 'APL INH - VDY*',
  CIF: 'AMP APL INF INJE JED KAV KVA ML -* ODM LYZ STR VRE',
  CON: 'AMP APL INF INJE JED KAV KVA ML -* ODM LYZ STR VRE',
  CPS: 'KAP* -',
  CRM: 'APL* DIE ML -',
  EMP: 'APL NAP* -',
  EMU: 'APL* DIE ML -',
  FLM: 'APL* -',
  GEL: 'APL* DIE ML -',
  GLO: 'GLOB* -',
  GRA: 'AMP APL INF INJE JED KAV KVA MG ML -* ODM LYZ STR VRE',
  GRO: 'AMP APL INF INJE JED KAV KVA MG ML -* ODM LYZ STR VRE',
  GRU: 'AMP APL INF INJE JED KAV KVA MG ML -* ODM LYZ STR VRE',
  GTE: 'AMP APL INF INJE JED KAV KVA* ML - ODM LYZ STR',
  GTO: 'AMP APL INF INJE JED KAV KVA* ML - ODM LYZ STR',
  GTT: 'AMP APL INF INJE JED KAV KVA* ML - ODM LYZ STR',
  IMP: 'APL INJE -*',
  INJ: 'AMP APL INF INJE JED ML -*',
  INT: 'AMP APL INF INJE JED KAV KVA ML -* ODM LYZ STR VRE',
  KIT: 'APL* -',
  LIF: 'AMP APL INF INJE JED KAV KVA ML -* ODM LYZ STR VRE',
  LIG: 'APL - OBV*',
  LIQ: 'AMP APL INF INJE JED KAV KVA ML -* ODM LYZ STR VRE',
  LOT: 'AMP APL INF INJE JED KAV KVA ML -* ODM LYZ STR VRE',
  LUM: 'APL* -',
  LYO: 'AMP APL DRG INF INJE JED KAP KAV KVA ML -* ODM LYZ STR TAB VRE',
  PLC: 'AMP APL INF INH INJE JED KAP KAV KVA MG ML -* ODM LYZ VDY VRE',
  PLO: 'AMP APL INF INH INJE JED KAP KAV KVA MG ML -* ODM LYZ VDY VRE',
  PLQ: 'AMP APL INF INH INJE JED KAP KAV KVA MG ML -* ODM LYZ VDY VRE',
  PLU: 'AMP APL INF INH INJE JED KAP KAV KVA MG ML -* ODM LYZ VDY VRE',
  PLV: 'AMP APL INF INH INJE JED KAP KAV KVA MG ML - ODM LYZ VDY VRE',
  PST: 'APL* DIE ML -',
  SHP: 'AMP APL JED ML -* ODM',
  SIR: 'APL JED KAV KVA ML -* ODM LYZ',
  SOL: 'AMP APL INF INJE JED KAV KVA ML -* ODM LYZ STR VRE',
  SPM: 'APL JED KAV KVA ML -* ODM LYZ STR VRE',
  SUP: 'CAP* -',
  SUS: 'AMP APL INF INH INJE JED KAV KVA ML -* ODM LYZ STR VDY VRE',
  TBL: 'DRG - TAB*',
  TCT: 'AMP APL INF INJE JED KAV KVA ML -* ODM LYZ STR VRE',
  UNG: 'APL* DIE ML -',
  VAP: 'APL INH -* VDY',
};

/** A dosing unit that goes with a basic form. */
export interface FormUnit {
  readonly kodZakladnaLiekovaForma: string;
  /** Empty: the form can go without a unit. */
  readonly kodJednotkaDavkovania: string;
  readonly default: boolean;
}

export const csLiekoveFormyJednotkyDavkVazba: readonly FormUnit[] = Object.entries(unitsOfForms).flatMap(([form, units]) =>
  units.split(' ').map((unit) => ({
    kodZakladnaLiekovaForma: form,
    kodJednotkaDavkovania: unit.replace(/[-*]/g, ''),
    default: unit.endsWith('*'),
  })),
);

/** The label of a code: nothing for no code, the empty text for an unknown one. */
const labelOf =
  (list: readonly CodeItem[]) =>
  (code: string | null | undefined): string | null =>
    code ? (list.find(({ id }) => id === code)?.label ?? '') : null;

export const getSposobPodaniaLabel = labelOf(csSposobPodania);
export const getJednotkaLabel = labelOf(csJednotkaDavkovania);
export const getFormaLabel = labelOf(csZakladnaLiekovaForma);
export const getPeriodicitaLabel = labelOf(csPeriodaDavkovania);

/** The drug database's words for routes of administration. */
const routes = new Map([
  ['ora', 'PO'],
  ['loc', 'LO'],
  ['rec', 'RE'],
  ['vag', 'VA'],
  ['isl', 'SC'],
  ['iii', 'IV'],
  ['imu', 'IM'],
  ['slu', 'SL'],
  ['inh', 'IN'],
  ['tdu', 'TD'],
]);

const wordsOf = (text: string | null | undefined) => (text ?? '').split(' ').map((word) => word.trim());

/** The route code of the first known word in a route text of the drug database, or the empty text. */
export const jruz2eReceptSposobPodania = (text: string | null | undefined): string =>
  wordsOf(text)
    .map((word) => routes.get(word))
    .find(Boolean) ?? '';

/** The first basic form code in a form text of the drug database, or the empty text. */
export const jruz2eReceptFormaLieky = (text: string | null | undefined): string =>
  wordsOf(text)
    .map((word) => word.toUpperCase())
    .find((word) => getFormaLabel(word)) ?? '';

/** What a drug field holds: the drug as shown, and the drug database's codes in `props` or, short, in `ids`. */
export interface DrugValue {
  readonly value?: string | null;
  readonly props?: { readonly [name in 'id' | 'idF' | 'idSp' | 'idAtc' | 'idUl']?: string | null } | null;
  readonly ids?: { readonly [name in 'id' | 'f' | 'sp' | 'atc' | 'ul']?: string | null } | null;
}

export interface CodeWithLabel {
  readonly code: string;
  readonly t: string | null;
}

/** A drug as the national service describes it, with what a typed dosage falls back on. */
export interface EReceptDrug {
  readonly kod: string | null | undefined;
  readonly nazov: string | null | undefined;
  readonly atc: string | null | undefined;
  readonly ul: string | null | undefined;
  readonly sposobPodania: CodeWithLabel;
  readonly forma: CodeWithLabel;
  readonly period: CodeWithLabel;
  /** The default dosing unit of the form, when it has one. */
  readonly unit?: CodeWithLabel;
}

export function liekToERecept({ value, props, ids }: DrugValue): EReceptDrug {
  const form = jruz2eReceptFormaLieky(props?.idF ?? ids?.f);
  const route = jruz2eReceptSposobPodania(props?.idSp ?? ids?.sp);
  const unit = csLiekoveFormyJednotkyDavkVazba.find((row) => row.kodZakladnaLiekovaForma === form && row.default)?.kodJednotkaDavkovania;
  return {
    kod: props?.id ?? ids?.id,
    nazov: value,
    atc: props?.idAtc ?? ids?.atc,
    ul: props?.idUl ?? ids?.ul,
    sposobPodania: { code: route, t: getSposobPodaniaLabel(route) },
    forma: { code: form, t: getFormaLabel(form) },
    period: { code: 'D', t: getPeriodicitaLabel('D') },
    ...(unit === undefined ? {} : { unit: { code: unit, t: getJednotkaLabel(unit) ?? '' } }),
  };
}
