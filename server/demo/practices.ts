import type { IdentityInfo } from 'shared/md';
import type { OwnLists } from '#own-lists';

/** The providers of the demo practice. */

type Provider = IdentityInfo['pzs'];

const named = (...names: readonly string[]) => names.map((meno, index) => ({ id: String(index + 1), meno }));

export const underTheLime: Provider = {
  code: 'P50419020101',
  ico: '50419021',
  name: 'Ambulancia Pod lipou, s.r.o.',
  street: 'Limbová 14',
  zip: '917 01',
  city: 'Trnava',
  tel: '+421335501240',
  email: 'ambulancia@podlipou.example',
};

export const inZavar: Provider = {
  code: 'P50877020201',
  ico: '50877341',
  name: 'Zdravotné stredisko Zavar, s.r.o.',
  street: 'Školská 3',
  zip: '919 26',
  city: 'Zavar',
  tel: '+421335598117',
  email: 'zavar@podlipou.example',
};

/** What the patient pays for himself. */
const receiptDocument = [
  { id: { price: 15 }, label: 'Potvrdenie na vodičský preukaz' },
  { id: { price: 10 }, label: 'Výpis zo zdravotnej dokumentácie' },
  { id: { price: 35 }, label: 'Vyšetrenie pred nástupom do zamestnania' },
];

/** Written into the practice's own file at its first start. */
export const demoLists: OwnLists = {
  [underTheLime.code]: {
    sequences: {
      fa0: { label: 'Faktúra', pattern: 'FA{RRRR}/{NNNN}', accountingDoc: true },
      dobropis: { label: 'Dobropis', pattern: 'DB{RRRR}/{NNNN}', accountingDoc: true },
      rad: { label: 'Kniha výkonov', pattern: '{NNNN}/{RR}' },
    },
    pristroj: named('EKG prístroj 12-zvodový', 'Tlakový holter', 'Spirometer', 'CRP analyzátor', 'Ultrazvuk prenosný'),
    lekari: named('MUDr. Helena Brezová', 'MUDr. Zuzana Jedľová', 'MUDr. Marek Javor', 'MUDr. Tomáš Dubec'),
    sestry: named('Iveta Hrušková', 'Alena Čerešňová'),
    priprava: named('nalačno, 12 hodín bez jedla', 'vysadiť antikoagulačnú liečbu 3 dni vopred', 'vyprázdnenie čreva večer pred výkonom'),
    odberatel: named('Strojárne Trnava, a.s.', 'Pekáreň Zavar, s.r.o.', 'Mestská polícia Trnava'),
    upsvartyp: named('Obec Špačince', 'Trnavský samosprávny kraj'),
    balik: [
      { id: 'ostp', meno: 'Očkovanie a odbery na rok', price: 45, vv: { '15b': 2, '250b': 4, 3592: 2 } },
      { id: 'manazer', meno: 'Manažérska prehliadka', price: 120, vv: { 160: 1, 5702: 1, 5300: 1 } },
    ],
    config: { receiptDocument },
  },
  [inZavar.code]: {
    sequences: { fa0: { label: 'Faktúra', pattern: 'ZS{RRRR}/{NNNN}', accountingDoc: true } },
    pristroj: named('EKG prístroj 3-zvodový'),
    lekari: named('MUDr. Helena Brezová'),
    sestry: named('Alena Čerešňová'),
    config: { receiptDocument },
  },
};

const tests = (group: string, ...codes: readonly string[]) =>
  Object.fromEntries(codes.map((code, index) => [code, { group, order: index + 1 }]));

/** How results are grouped where they stand as a text: codes of the laboratory in Trnava become the practice's own. */
export const labTransform = {
  map: {
    'Laboratórium Trnava': {
      'S-GLU': 'GLU',
      'S-CHOL': 'CHOL',
      'S-HDL': 'HDL',
      'S-LDL': 'LDL',
      'S-TAG': 'TAG',
      'S-KREA': 'KREA',
      'S-ALT': 'ALT',
      'S-TSH': 'TSH',
      'B-LEU': 'Leu',
      'B-HGB': 'Hb',
    },
  },
  def: {
    lvMap: { ...tests('bio', 'GLU', 'CHOL', 'HDL', 'LDL', 'TAG', 'KREA', 'ALT', 'TSH'), ...tests('ko', 'Leu', 'Hb') },
    groups: { bio: { label: 'Biochémia', order: 1 }, ko: { label: 'Krvný obraz', order: 2 } },
  },
};
