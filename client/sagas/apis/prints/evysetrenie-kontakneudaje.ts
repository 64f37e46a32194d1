import { ask, forPatient, givenTo } from './action.ts';
import type { PrintDescriptor } from './descriptor.ts';

export const printEVysetrenieKontaktneUdaje: PrintDescriptor = {
  id: 'evysetrenie-sumar-udaje',
  title: 'eVyšetrenie - sumár a kontaktné údaje pacienta',
  isDisabled: forPatient,
  executeReport: async (item) => ask('UI_CALL_EVYSETRENIE_KONTAKTY', { patient: givenTo(item).p }),
};

export const akciaEVysetrenieKontaktneUdaje: PrintDescriptor = {
  id: 'evysetrenie-sumar-udaje-edit',
  title: 'eVyšetrenie - odoslať aktualizáciu kontaktných údajov pacienta',
  isDisabled: forPatient,
  executeReport: async (item) => {
    const { p: patient, s: session } = givenTo(item);
    ask('UI_CALL_EVYSETRENIE_SEND_KONTAKT', { patient, session });
  },
};
