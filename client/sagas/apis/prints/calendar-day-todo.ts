import { reportPriorities, reportTypes } from 'shared/cs/entries';
import { consentIf } from './collect.ts';
import { form } from './form.ts';
import { comingDate, safeBirthNumber, tick } from './options.ts';
import { appointmentsAround, calendars, getSelectedCals } from './week-agenda.ts';

const switches = { byId: true, missing: false };

/** Whom the practice expects on a day; patients can sign there what they agree to. */
export default form({
  id: 'calendar-day-todo',
  title: 'Kalendár - Objednávky na deň',
  isDisabled: () => ({ priority: reportPriorities.global, type: reportTypes.tlac }),
  forceSetup: true,
  enableExport: true,
  dialog: { title: 'Kalendár - Objednavky na deň', section: ['print', ''] },
  options: [
    comingDate('date', 'Dátum', {
      initial: 'dnes',
      help: 'do poľa vpíšte `=dnes` a bude sa vždy ponúkať aktuálny dátum',
      missing: undefined,
    }),
    calendars,
    tick('podpisat', 'Tlačiť na podpis pacientov?', switches),
    tick('combine', 'Tlačiť každý kalendár na osobitný papier?', { ...switches, initial: 1 }),
    { ...safeBirthNumber, initial: 1 },
  ],
  collect: async (_data, { value }) => {
    const { date: chosen, cals, podpisat } = value?.print?.[0]?.value ?? {};
    const day = chosen?.props?.propValue ? new Date(String(chosen.props.propValue)) : new Date();
    return {
      ...(await appointmentsAround(day, 'd')),
      ...(await consentIf(podpisat?.value)),
      date: day,
      cals: getSelectedCals(cals),
    };
  },
});
