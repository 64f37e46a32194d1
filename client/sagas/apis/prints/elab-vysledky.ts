import { reportPriorities } from 'shared/cs/entries';
import { propOf, textOf } from 'zavuvavez/stored-texts';
import { ask, dateAs, type Given, offered, question } from './action.ts';
import { isBloEnabled } from './helpers.ts';
import { caption, choice, period, search, text, tick } from './options.ts';

const CUSTOM = 'from-to';
const WHOLE_HISTORY = 'V';
const periods = [
  { id: 'T', label: 'týždeň' },
  { id: 'M', label: 'mesiac' },
  { id: 'Q', label: 'kvartál' },
  { id: 'P', label: 'polrok' },
  { id: 'R', label: 'rok' },
  { id: '2R', label: 'dva roky' },
  { id: WHOLE_HISTORY, label: 'celá história' },
  { id: CUSTOM, label: 'od-do' },
];
const kinds = [
  { id: '', label: 'všetky vyšetrenia' },
  { id: 'LAB', label: 'laboratórne vyšetrenia' },
  { id: 'ZOB', label: 'zobrazovacie vyšetrenia' },
];

/** Numbered from 1. */
const GROUPS = [
  'anémia',
  'antifosfolipidové protilátky',
  'bielkoviny v likvore/moči',
  'C-peptid',
  'cytologický skríning',
  'fenotypizácia krvi',
  'glykemický profil',
  'glykovaný hemoglobín',
  'gynekologické hormóny',
  'hepatálne testy+bilirubín',
  'hormóny štítnej žľazy',
  'HPV',
  'K+C',
  'kardioenzýmy',
  'koagulačná kaskáda',
  'KOH+diferenciál',
  'kortikoidy',
  'kostný metabolizmus',
  'krvná skupina',
  'lipidový status',
  'markery zápalu',
  'moč chemicky + sediment',
  'myelóm',
  'onkomarkery',
  'parazity',
  'PSA',
  'reumatoidný faktor',
  'špecifické IgE',
  'trombofilné mutácie',
  'základná biochémia',
  'základná hemokoagulácia',
  'základná imunológia',
  'základný mineralogram',
  'snímka hrudníka',
  'USG brucha',
  'CT chrbtice',
  'MRI chrbtice',
];
const groupName = (index: number) => `KodTaguVysetrenia${index + 1}`;

const onlyFor = {
  showIf: ({ ObdobieTyp }: { readonly [name: string]: { readonly props: Readonly<Record<string, unknown>> } }) =>
    ObdobieTyp?.props.value === CUSTOM,
};
const title = 'Dôvera - eLab Výsledky';

export default question({
  title,
  isDisabled: (data) => {
    const { p, u } = data as Given;
    if (!p?.rc) return 'pacient nie je znamy';
    if (p.billTo !== '24') return 'pacient nie je poistencom dovery';
    return isBloEnabled(u?.identity) ? offered(reportPriorities.patient) : 'dovera nie je zapnuta';
  },
  fields: [
    choice('ObdobieTyp', 'typ obdobia', periods, { initial: 'P', missing: 'P' }),
    ...period('ObdobieOd', 'ObdobieDo', 'od', { ...onlyFor, sameLine: true }),
    choice('TypSVLZVysetrenia', 'typ vysetrenia', kinds, { initial: '', missing: '' }),
    search('KodDiagnozy', 'kód diagnózy', 'diagnoza'),
    text('VyhladavaciRetazec', 'obsahuje text', { missing: '' }),
    caption('kody', 'Skupiny výsledkov'),
    ...GROUPS.map((label, index) => tick(groupName(index), label, { byId: true, sameLine: true })),
  ],
  dialog: {
    check: ({ VyhladavaciRetazec: typed }, section) => {
      const length = typed?.value.trim().length ?? 0;
      const problem =
        length > 50
          ? 'Pre vyhľadávanie výmenného lístka zadajte maximálne 50 znakov'
          : length > 0 && length < 3 && 'Pre vyhľadávanie výmenného lístka zadajte minimálne 3 znaky';
      section.byName('VyhladavaciRetazec')?.setError(problem);
    },
  },
  send: ({ p: patient }, values, stored) => {
    const isCustom = values.ObdobieTyp === CUSTOM;
    const [ObdobieOd, ObdobieDo] = ['ObdobieOd', 'ObdobieDo'].map((name) => (isCustom ? dateAs(values[name], 'YYYYMM') : null));
    const groups = GROUPS.flatMap((_, index) => (values[groupName(index)] ? String(index + 1) : []));
    const filter = {
      ObdobieTyp: isCustom ? (ObdobieOd || ObdobieDo ? null : WHOLE_HISTORY) : values.ObdobieTyp,
      ObdobieOd,
      ObdobieDo,
      TypSVLZVysetrenia: values.TypSVLZVysetrenia || null,
      KodDiagnozy: propOf(stored, 'KodDiagnozy', 'id') || null,
      VyhladavaciRetazec: textOf(stored, 'VyhladavaciRetazec') || null,
      KodyTagovVysetrenia: groups.length > 0 && groups,
    };
    ask('UI_ELAB_SERVICE_LIST', { patient, filter });
  },
});
