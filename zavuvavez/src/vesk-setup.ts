import { escapeHtml } from 'shared/escape-html';
import { registerCatalogue } from './catalogue.ts';
import { anamneses, narrative } from './sections/narrative.ts';
import { others } from './sections/others.ts';
import { type Section, SectionText } from './sections.ts';

/** The user's own shortcuts by section code, and who hears of those that clash. */
export interface ShortcutOverrides {
  readonly qvDispatchUiMessage?: (message: { readonly id: string; readonly text: string; readonly severity: number }) => void;
  readonly [code: string]: unknown;
}

/** Section types that are offered together. */
interface SectionSet {
  readonly build: () => Section[];
  /** The list for all who only look types up. Editors bind their types and users rename them: they get lists of their own. */
  kept?: readonly Section[];
}

/** The types of a health record in their order. */
const healthRecordOrder: readonly string[] = [
  't',
  's',
  'o',
  'th',
  'to',
  'so',
  'cp',
  'rf',
  'z',
  'dz',
  'du',
  'dt',
  'pi',
  'op',
  'ov',
  'odp',
  'k',
  'vyrad',
  'xvyrad',
  'covid',
  'covidtest',
  'kar',
  'xkar',
  'zfp',
  'ab',
  'h-score',
  'vd',
  'td',
  'xtd',
  'vv',
  'plv',
  'xr',
  'xro',
  'lvyn',
  'r-zl',
  'pp-zp',
  'r',
  'r-p',
  'r-ml',
  'pp',
  'obj',
  'p',
  'kp',
  'xkp',
  'share',
  'xshare',
  'pn',
  'xpn',
  'ocr',
  'xocr',
  'pl',
  'ol',
  'oc',
  'ocreakcia',
  'lv',
  'audiogram',
  'b-ine',
  'b-lv',
  'z-lab',
  'zl',
  'od',
  'pa',
  'ra',
  'oa',
  'la',
  'aa',
  'sa',
  'ga',
  'ua',
  'gna',
  'da',
  'ca',
  'ea',
  'ps',
  'abol',
  'potrat',
  'indikacia',
  'pv',
  'tl',
  'pm',
  'echog',
  'sonogv',
  'z-protetika',
  'oblast',
  'ko',
  'zlava',
  'b-pd',
  'b-rd',
  'u-umrtie',
  'z-biopticky-material',
  'z-ct-vysetrenie',
  'z-mr-vysetrenie',
  'z-radiofarmakom-vysetrenie',
  'z-bakteriologicke-vysetrenie',
  'z-histologicky-material',
  'z-ultrazvukove-vysetrenie',
  'vl',
  'z-rtg',
  'abi',
  'oku',
  'dekubity-norton',
  'holter',
  'ekg',
  'usg-karotid',
  't-informovany-suhlas',
  'pot',
  't-sposobilost-vodica',
  't-prikaz-na-prepravu',
  't-drzanie-zbrane',
  't-kupelna-starostlivost',
  't-sp-prehliadky',
  't-zdravotny-preukaz',
  't-nadpis',
  't-poranenie-zvieratom',
  'uraz',
  't-posudzovaci-nalez',
  't-stratifikacia-cmp',
  'entev',
  'cha2ds2vacs',
  't-hypertenzia',
  't-preukaz-trvania-dpn',
  't-poskytnutie-vykonu',
  'z-navrh',
  't-vykon-cinnosti',
  'pristroj',
  't-posl',
  'lekari',
  'sestry',
  'priprava',
  'rad',
  'odberatel',
  'balik',
  'xbalik',
  'link',
  'sprava',
  'bod',
  'vyk',
  'ados',
  'pril',
  'xcase',
  'edpn',
  'z-covid',
  'ks',
  'cyto',
  'sum-porodnicka',
  'sum-reakcia',
  'sum-dg',
  'sum-implant',
  'sum-oa-vykon',
  'sum-oa-th',
  'sum-oa-obmedzenie',
  'restrikcia',
  'p-intern',
  'medikacia',
  'sum-lekar',
];

/** New types of these codes, in this order. */
const pick = (codes: readonly string[]) => (): Section[] => {
  const types = new Map([new SectionText(), ...narrative(), ...anamneses(), ...others()].map((type) => [type.code, type]));
  return codes.flatMap((code) => types.get(code) ?? []);
};

const healthRecord: SectionSet = { build: pick(healthRecordOrder) };
const accountingDocument: SectionSet = { build: pick(['t', 'dodavatel', 'doklad', 'subjekt', 'riadok', 'zlava', 'b-pd']) };
const memo: SectionSet = { build: pick(['t', 'p']) };
const templateOnly: SectionSet = { build: pick(['premenna', 'vlozit', 'sablona']) };

function take(set: SectionSet, { qvDispatchUiMessage, ...shortcuts }: ShortcutOverrides = {}, force = false): readonly Section[] {
  if (force || Object.keys(shortcuts).length > 0) return rename(set.build(), shortcuts, qvDispatchUiMessage);
  set.kept ??= set.build();
  return set.kept;
}

/** Gives the types their shortcuts. The first to claim one keeps it, so "s" is free for others once its section has another. */
function rename(
  sections: readonly Section[],
  shortcuts: Readonly<Record<string, unknown>>,
  tell: ShortcutOverrides['qvDispatchUiMessage'],
): readonly Section[] {
  const taken = new Map(sections.map(({ code, shortcut }) => [code, shortcut]));
  const clashes: string[] = [];
  for (const [code, wanted] of Object.entries(shortcuts)) {
    const shortcut = String(wanted);
    if ([...taken].some(([other, its]) => other !== code && its === shortcut))
      clashes.push(`${escapeHtml(code)} => ${escapeHtml(shortcut)}`);
    else taken.set(code, shortcut);
  }
  if (clashes.length > 0) {
    if (tell) tell({ id: 'duplicatedSectionShortcuts', text: `Duplicitné skratky pre sekcie: ${clashes.join(', ')}`, severity: 10 });
    else console.error('Duplicated shortcuts found', clashes);
  }
  for (const section of sections) section.shortcut = taken.get(section.code) ?? section.shortcut;
  return sections;
}

/** All section types of a health record. */
export const getVeskSections = (overrides?: ShortcutOverrides, force?: boolean): readonly Section[] => take(healthRecord, overrides, force);
/** A case is written with the types of a health record. */
export const getVeskSectionsForCase = getVeskSections;

/** The types of invoices and receipts. */
export const getVeskSectionsForAccountingDocument = (overrides?: ShortcutOverrides, force?: boolean): readonly Section[] =>
  take(accountingDocument, overrides, force);

export const getVeskSectionsForMemoDocument = (overrides?: ShortcutOverrides, force?: boolean): readonly Section[] =>
  take(memo, overrides, force);

/** The types for records of a type; a health record is what no other set is for. */
export function getVeskSectionsForHrType(type?: string, overrides?: ShortcutOverrides, force?: boolean): readonly Section[] {
  if (type === 'accounting-document') return getVeskSectionsForAccountingDocument(overrides, force);
  if (type === 'memo') return getVeskSectionsForMemoDocument(overrides, force);
  return getVeskSections(overrides, force);
}

/** The types of a template: those of its record and the template's own. Kept types that would be changed are made anew. */
export function getVeskSectionsForTemplates(
  sections: readonly Section[] = getVeskSections(),
  overrides?: ShortcutOverrides,
  force?: boolean,
): readonly Section[] {
  const set = [healthRecord, accountingDocument, memo].find(({ kept }) => kept === sections);
  const own = force || Object.keys(overrides ?? {}).some((key) => key !== 'qvDispatchUiMessage');
  if (!own) return [...sections, ...take(templateOnly)];
  const { qvDispatchUiMessage, ...shortcuts } = overrides ?? {};
  return rename([...(set?.build() ?? sections), ...templateOnly.build()], shortcuts, qvDispatchUiMessage);
}

/** Section types by code. */
export class IndexedSections {
  readonly sections: readonly Section[];
  private _idx: ReadonlyMap<string, Section> | undefined;

  constructor(sections: readonly Section[]) {
    this.sections = sections;
  }

  byCode(): ReadonlyMap<string, Section>;
  byCode(code: string): Section | undefined;
  byCode(code?: string): ReadonlyMap<string, Section> | Section | undefined {
    this._idx ??= new Map(this.sections.map((section) => [section.code, section]));
    return code ? this._idx.get(code) : this._idx;
  }
}

registerCatalogue(getVeskSections);
