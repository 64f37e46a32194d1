import { reportPriorities } from 'shared/cs/entries';
import type { DekurzSectionRecord } from 'shared/entry-json';
import { parseEzId } from 'shared/hr-helper';
import { propOf, textOf } from 'zavuvavez/stored-texts';
import { ask, dateAs, forPatient, type Given, offered, question } from './action.ts';
import { NO_ENTRY } from './form.ts';
import { caption, choice, comingDate, date, period, search, text, tick } from './options.ts';
import { examinationOrders, orderOf, pageOf, paging } from './paging.ts';

export { akciaEVysetrenieVymennyListokPreRc } from './evysetrenie-vl-pre-rc.ts';

/** The kinds of records by their identifiers in the national service. */
const OF_SPECIALIST = '1.3.158.00165387.100.60.90';
const OF_IMAGING = '1.3.158.00165387.100.60.80';
const OF_DISCHARGE = '1.3.158.00165387.100.60.100';

const lists = paging(examinationOrders, 'DatumVysetrenia');
const isoTime = (value: unknown): string | null => (value ? new Date(String(value)).toISOString() : null);

// --- Records ----------------------------------------------------------------------------------------------------------

const recordKinds = [
  { id: OF_SPECIALIST, label: 'záznam o odbornom vyšetrení' },
  { id: OF_IMAGING, label: 'záznam o zobrazovacom vyšetrení' },
  { id: OF_DISCHARGE, label: 'záznam o prepúšťacej správe' },
];
const sensitivities = [
  { id: 0, label: 'podľa špecializácie' },
  { id: 3, label: 'všetky okrem psychiatrických záznamov' },
  { id: 5, label: 'aj psychiatrické záznamy' },
];
const wantedKinds = {
  ZAZNAM_O_ODBORNOM_VYSETRENI: 'záznam o odbornom vyšetrení',
  ZAZNAM_O_ZOBRAZOVACOM_VYSETRENI: 'záznam o zobrazovacom vyšetrení',
  ZAZNAM_PREPUSTACIA_SPRAVA: 'záznam o prepúšťacej správe',
};

/** The national id of what was chosen from a code list. */
const ezIdOf = (stored: DekurzSectionRecord | undefined, name: string, orId = false): string | null => {
  const id = propOf(stored, name, 'idEzid') || (orId && propOf(stored, name, 'id'));
  return id ? parseEzId(String(id), false) : null;
};

const LEAST_OF_SLIP = 6;

export const printEVysetrenieVyhladavanie = question({
  id: 'evysetrenie-vyhladanie',
  title: 'eVyšetrenie - vyhľadanie záznamov vyšetrenia',
  isDisabled: forPatient,
  fields: [
    ...period('DatumVysetreniaOd', 'DatumVysetreniaDo', 'dátum vykonania vyšetrenia od'),
    ...period('DatumOd', 'DatumDo', 'dátum zápisu od'),
    search('ZdravotnickaOdbornost', 'zdravotnícka odbornosť', 'odbornost', {
      help: 'špecializácia odosielajúceho alebo ošetrujúceho lekára',
    }),
    search('OdborneZameranie', 'odborné zameranie', 'zameranie'),
    search('OdbornyUtvarPZS', 'odborný útvar', 'pzs'),
    search('PoskytovatelZS', 'PZS', 'pzs'),
    caption('lident', 'Identifikátory:'),
    text('IDVymennehoListku', 'výmenný lístok', {
      help: 'zadajte ? pre zobrazenie dostupných výmenných lístkov tohto pacienta',
      sameLine: true,
    }),
    text('IDZaznamuVysetrenia', 'identifikátor záznamu'),
    choice('IDZaznamuVysetreniaTyp', 'typ', recordKinds, { initial: OF_SPECIALIST, missing: OF_SPECIALIST, sameLine: true }),
    caption('lvysledky', 'Zobrazenie výsledkov:'),
    choice('sensitivity', 'Citlivosť:', sensitivities, { initial: 0, sameLine: true }),
    tick('onlyOwn', 'len vlastné záznamy', { byId: true, missing: false }),
    tick('fullRecord', 'kompletné záznamy', { byId: true, initial: 1, missing: false }),
    caption('TypVysetrenia', 'typ vyšetrenia:'),
    ...Object.entries(wantedKinds).map(([name, label]) => tick(name, label, { byId: true, initial: 1, sameLine: true })),
    ...lists,
  ],
  dialog: {
    check: ({ IDVymennehoListku: typed }, section) => {
      const slip = typed?.value.trim() ?? '';
      // "?" asks for the slips that there are.
      const isShort = slip !== '' && slip !== '?' && slip.length < LEAST_OF_SLIP;
      section
        .byName('IDVymennehoListku')
        ?.setError(isShort && `Pre vyhľadávanie výmenného lístka zadajte minimálne ${LEAST_OF_SLIP} znakov`);
    },
  },
  send: ({ p: patient }, values, stored) => {
    const filter = {
      DatumVysetreniaOd: isoTime(values.DatumVysetreniaOd),
      DatumVysetreniaDo: isoTime(values.DatumVysetreniaDo),
      DatumOd: dateAs(values.DatumOd, 'YYYY-MM-DD'),
      DatumDo: dateAs(values.DatumDo, 'YYYY-MM-DD'),
      ZdravotnickaOdbornost: ezIdOf(stored, 'ZdravotnickaOdbornost'),
      OdborneZameranie: ezIdOf(stored, 'OdborneZameranie'),
      OdbornyUtvarPZS: ezIdOf(stored, 'OdbornyUtvarPZS', true),
      PoskytovatelZS: propOf(stored, 'PoskytovatelZS', 'idIco') ?? null,
      IDVymennehoListku: textOf(stored, 'IDVymennehoListku'),
      IDZaznamuVysetrenia: textOf(stored, 'IDZaznamuVysetrenia'),
      IDZaznamuVysetreniaTyp: values.IDZaznamuVysetreniaTyp,
      TypVysetrenia: Object.keys(wantedKinds).filter((name) => values[name]),
      ...pageOf(values),
      ...orderOf(values),
      sensitivity: values.sensitivity,
      onlyOwn: values.onlyOwn || false,
      fullRecord: values.fullRecord || false,
    };
    ask('UI_CALL_EVYSETRENIE', { patient, filter });
  },
});

// --- Restrictions -----------------------------------------------------------------------------------------------------

const restrictedKinds = [
  { id: OF_SPECIALIST, label: 'odborné vyšetrenie' },
  { id: OF_IMAGING, label: 'zobrazovacie vyšetrenie' },
  { id: OF_DISCHARGE, label: 'lekárska prepúšťacia správa' },
];

export const akciaEVysetrenieZoznamRestrikcii = question({
  id: 'evysetrenie-restrikcie',
  title: 'eVyšetrenie - zoznam reštrikcií pacienta',
  isDisabled: forPatient,
  fields: [
    date('datumRestrikcie', 'Dátum reštrikcie'),
    choice('typVysetrenia', 'Typ vyšetrenia:', restrictedKinds, { initial: OF_SPECIALIST, missing: OF_SPECIALIST, sameLine: true }),
    ...lists,
  ],
  send: ({ p: patient }, values) => {
    const { datumRestrikcie, typVysetrenia } = values;
    ask('UI_CALL_EVYSETRENIE_RESTRIKCIE', {
      patient,
      filter: { datumRestrikcie: isoTime(datumRestrikcie), typVysetrenia, ...pageOf(values) },
    });
  },
});

export const akciaEVysetrenieNastavRestrikciu = question({
  title: 'eVyšetrenie - nastav reštrikciu',
  isDisabled: (data) => ((data as Given).s ? offered(reportPriorities.hr) : NO_ENTRY),
  fields: [comingDate('platnost', 'Reštrikcia do', { missing: undefined })],
  dialog: { section: ['filter', 'Platnosť reštrikcie'] },
  send: ({ p: patient, s: session }, { platnost }) => ask('UI_CALL_EVYSETRENIE_RESTRIKCIA_ZMENA', { patient, session, data: { platnost } }),
});
