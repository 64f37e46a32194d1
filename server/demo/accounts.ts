import type { IdentityInfo } from 'shared/md';
import { type Accounts, hashPassword } from '#accounts';
import { picturesOf } from '#demo/pictures';
import { inZavar, labTransform, underTheLime } from '#demo/practices';

const group = (data: string) => ({ type: 'group', data });

/** What Ctrl with a digit brings into an entry. */
const editorSections = {
  ...{ 0: group('printX'), 1: 'vd', 2: 'vv', 3: 'r', 4: 'vl' },
  ...{ 5: group('lieky'), 6: group('dekurzy'), 7: group('ziadanky'), 8: group('pn'), 9: group('tlaciva') },
};

const chips = (...tags: readonly string[]) => tags.map((code) => ({ code }));

/** How the chips of a patient's summary are grouped. */
const cfgSumar = {
  explicit: [
    {
      code: 'DG',
      title: 'Diagnózy a riziká',
      chips: chips('anam', 'td', 'hypertenzia', 'lipidemia', 'obezita', 'poct-inr', 'score', 'ab', 'zfp', 'ks'),
    },
    {
      code: 'PR',
      title: 'Prevencia, očkovania a tehotenstvo',
      chips: chips(
        ...['event:PP', 'pedo-pp', 'event:TAT', 'event:FOB', 'kolono', 'oc-chr', 'pedo-oc', 'event:oc-*', 'stomatolog-pp'],
        ...['gyn-tehotenstvo', 'gyn-poradne', 'gyn-sono', 'gyn-pp', 'gyn-materska'],
      ),
    },
    {
      code: 'AG',
      title: 'Agenda',
      chips: chips('event:P', 'event:b-lv', 'event:OBJ', 'pn', 'edpn', 'kap', 'balikLog', 'bilancia', 'vv-totals', 'ko', 'documents'),
    },
  ],
  excludedKeys: [],
};

const config = {
  cfgSumar,
  hotkeys: { editorSections },
  vzory: { sources: '', syncTags: '' },
  stack: { use: 'a10482', keepDays: 1 }, // doctor and nurse share it
  _labTransform: labTransform,
  labRequestEnabled: true,
  appointmentCals: { amb: { label: 'Ambulancia', default: true }, sestra: { label: 'Sestra' } },
};

function worker(code: string, name: string, pzs = underTheLime): IdentityInfo {
  const info = { code, name, specialization: code.slice(-3), pzs, config };
  return { ...info, ...picturesOf(info) };
}

const general = worker('A10482020', 'MUDr. Helena Brezová');
const internal = worker('A10482001', 'MUDr. Helena Brezová');
/** On two afternoons a week she sees patients in a village, who are registered with her there. */
const inVillage: IdentityInfo = { ...worker('A10482020', 'MUDr. Helena Brezová', inZavar), identityLabelBgcolor: '#8e5bb5' };
const nurse: IdentityInfo = {
  ...worker('S20731020', 'Iveta Hrušková'),
  ...picturesOf(general), // what she prints is the doctor's
  parentLekar: { code: general.code, pzs: { code: underTheLime.code } },
};
const gynaecologist = worker('A31877009', 'MUDr. Zuzana Jedľová');
const paediatrician = worker('A27350008', 'MUDr. Marek Javor');
const dentist = worker('Z40216016', 'MUDr. Tomáš Dubec');

const IDENTITIES = [general, internal, inVillage, nurse, gynaecologist, paediatrician, dentist];

const codeOf = (info: IdentityInfo) => `${info.code}@${info.pzs.code}`;

/** The people of the demo practice. Everybody knows their password, so they work from this machine alone. */
export async function prepareAccounts(): Promise<(accounts: Accounts) => void> {
  const doctors = (...identities: readonly IdentityInfo[]) => Object.fromEntries(identities.map((each) => [codeOf(each), ['lekar']]));
  const people = {
    doktor: doctors(general, internal, inVillage),
    sestra: { [codeOf(nurse)]: ['sestra'] },
    admin: { [codeOf(general)]: ['admin', 'lekar'] },
    gynekolog: doctors(gynaecologist),
    pediater: doctors(paediatrician),
    zubar: doctors(dentist),
  };
  /** Who can be written to. */
  const addresses: Readonly<Record<string, { readonly email: string; readonly emailSupport?: string }>> = {
    doktor: { email: 'helena.brezova@podlipou.example', emailSupport: 'ambulancia@podlipou.example' },
    sestra: { email: 'iveta.hruskova@podlipou.example' },
  };
  const password = await hashPassword('demo');
  return (accounts) => {
    for (const info of IDENTITIES) accounts.addIdentity(codeOf(info), info);
    for (const [userName, identities] of Object.entries(people))
      accounts.add({ userName, password, thisMachineOnly: true, data: { email: '', ...addresses[userName], identities, prefs: {} } });
  };
}
