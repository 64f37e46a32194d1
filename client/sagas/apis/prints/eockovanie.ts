import { textOf } from 'zavuvavez/stored-texts';
import { ask, forPatient, question } from './action.ts';
import { caption, choice, period, text, yesNo } from './options.ts';
import { orderOf, pageOf, paging, vaccinationOrders } from './paging.ts';

export const akciaEOckovanieVyhladavanie = question({
  id: 'eockovanie-vyhladanie',
  title: 'eOčkovanie - vyhľadanie záznamov očkovania',
  isDisabled: forPatient,
  fields: [
    ...period('DatumVykonaniaOd', 'DatumVykonaniaDo', 'dátum vykonania očkovania od'),
    caption('lident', 'Identifikátory:'),
    text('IDZaznamuOckovania', 'identifikátor záznamu', { sameLine: true }),
    caption('lvysledky', 'Zobrazenie výsledkov:'),
    ...paging(vaccinationOrders, 'DatumVykonania'),
  ],
  send: ({ p: patient }, values, stored) => {
    const filter = {
      datumVysetreniaOd: values.DatumVykonaniaOd || null,
      datumVysetreniaDo: values.DatumVykonaniaDo || null,
      id: textOf(stored, 'IDZaznamuOckovania'),
      ...pageOf(values),
      ...orderOf(values),
    };
    ask('UI_CALL_EOCKOVANIE', { patient, filter });
  },
});

const certificates = [
  { id: '', label: 'všetky' },
  { id: 'Ockovanie', label: 'očkovanie' },
  { id: 'TestCovid', label: 'test na COVID' },
  { id: 'PrekonaneOchorenie', label: 'prekonanie ochorenia COVID' },
];

export const akciaEOckovanieCovidCertifikaty = question({
  id: 'eockovanie-covid-certifikaty',
  title: 'eOčkovanie - COVID certifikáty',
  isDisabled: forPatient,
  fields: [
    choice('certType', 'Typ certifikátu', certificates, { initial: '', missing: '' }),
    yesNo('autoDownload', 'Priamo stiahnuť aktuálne certifikáty', { initial: 1, missing: 1 }),
  ],
  dialog: { section: ['settings', 'Nastavenia'], dontSave: false },
  send: ({ p: patient }, { certType: typCertifikatu, autoDownload }) =>
    ask('UI_EOCKOVANIE_COVID_CERTIFIKATY', { patient, filter: { typCertifikatu }, data: { autoDownload } }),
});
