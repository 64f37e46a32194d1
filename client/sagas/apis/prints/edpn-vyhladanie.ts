import { textOf } from 'zavuvavez/stored-texts';
import { ask, dateAs, forPatient, question } from './action.ts';
import { date, text, tick } from './options.ts';

const spans = {
  DatumVznikuZaznamu: 'dátum vzniku záznamu od',
  KoniecPlatnosti: 'koniec platnosti od',
  ZaciatokPlatnosti: 'začiatok platnosti od',
};

export default question({
  id: 'edpn-vyhladanie',
  title: 'eDPN Vyhľadanie potvrdení PN',
  isDisabled: forPatient,
  fields: [
    tick('BezKoncaPlatnosti', 'bez konca platnosti', { byId: true }),
    tick('AjHistoriu', 'aj históriu', { byId: true, sameLine: true }),
    tick('AjStornovaneZaznamy', 'aj stornované záznamy', { byId: true, sameLine: true }),
    ...Object.entries(spans).flatMap(([name, label]) => [date(`${name}Od`, label), date(`${name}Do`, 'do', { sameLine: true })]),
    text('IdPotvrdeniaDPN', 'id potvrdenia DPN'),
  ],
  send: ({ p: patient }, values, stored) => {
    const ticked = ['BezKoncaPlatnosti', 'AjHistoriu', 'AjStornovaneZaznamy'].map((name) => [name, values[name] || false]);
    const dates = Object.keys(spans).flatMap((name) =>
      [`${name}Od`, `${name}Do`].map((each) => [each, dateAs(values[each], 'YYYY-MM-DD')]),
    );
    const filter = { ...Object.fromEntries([...ticked, ...dates]), IdPotvrdeniaDPN: textOf(stored, 'IdPotvrdeniaDPN') };
    ask('UI_PATIENT_DPN_SEARCH', { patient, filter });
  },
});
