import { specializationCodes } from 'shared/cs/care';
import { cLifeCycle, reportPriorities } from 'shared/cs/entries';
import { formatDate } from 'shared/dates';
import type { DekurzJSON } from 'shared/entry-json';
import { globalState } from '#libs/store';
import { selCurrentUserSpecialization } from '#reducers/current-user';
import { selCurrentPatientSummary } from '#reducers/patient';
import type { LifeCycle } from './descriptor.ts';
import { form, NO_PATIENT } from './form.ts';
import { date, readOptions, yesNo } from './options.ts';

/** When the patient had his last preventive check, as his summary knows it. */
function lastCheck(): string | undefined {
  const { stomatologiaAll: [latest] = [] } = (selCurrentPatientSummary(globalState()) ?? {}) as {
    readonly stomatologiaAll?: readonly { readonly dLast?: string }[];
  };
  return latest?.dLast;
}

const CHECKED = 'd_pp';
const ISSUED = 'd_vystavenie';
const dates = [
  date(CHECKED, 'dátum preventívnej prehliadky', { help: 'ak nevyplníte, použije sa dátum dekurzu', sameLine: true }),
  date(ISSUED, 'dátum vystavenia', { help: 'ak nevyplníte, použije sa dnešný dátum', sameLine: true }),
];
const noDate = { value: '', props: {} };

/** A preset never brings the dates of the patient for whom it was made. */
async function withOwnDates(value: DekurzJSON = {}, _data: unknown, step: LifeCycle): Promise<DekurzJSON> {
  const [section] = value.print ?? [];
  if (step !== cLifeCycle.switchPreset || !section) return value;
  const last = lastCheck();
  const checked = last ? { value: formatDate(new Date(last), 'DD.MM.YYYY'), props: { propValue: last } } : noDate;
  return { ...value, print: [{ ...section, value: { ...section.value, [CHECKED]: checked, [ISSUED]: noDate } }] };
}

export default form({
  id: 'stomatologia-preventivka',
  title: 'Vykonanie preventívnej prehliadky',
  isDisabled: ({ p }, { cStore }) => {
    if (!p) return NO_PATIENT;
    return selCurrentUserSpecialization(cStore) !== specializationCodes.stomatologia || { priority: reportPriorities.hr };
  },
  dialog: { modifyValueBefore: withOwnDates },
  options: [...dates, yesNo('double', 'Dve kópie na jednu stranu')],
  collect: async (_data, setup) => {
    const { [CHECKED]: checked, [ISSUED]: issued } = readOptions(dates, setup);
    return { dPp: checked || lastCheck(), dVystavenia: issued || undefined };
  },
});
