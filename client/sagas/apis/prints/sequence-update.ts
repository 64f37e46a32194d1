import { reportPriorities, reportTypes } from 'shared/cs/entries';
import { formatDate } from 'shared/dates';
import { FieldList } from 'zavuvavez/fields';
import { globalState } from '#libs/store';
import { selCurrentPzsSequences } from '#reducers/current-user';
import UiMsg from '#resources/UiMsg';
import { postSequence } from '#sagas/apis/md-doklad';
import { Busy } from '#services/Busy';
import { form } from './form.ts';
import { caption, date, number, option } from './options.ts';

const series = () => Object.values(selCurrentPzsSequences(globalState()) ?? {}).map(({ pattern, label }) => ({ id: pattern, label }));
const missing = (what: string) => new UiMsg({ text: `Chyba tlače: Neznámy ${what} Použite prosím nastavenia.` });

/** Takes numbers of a series, or gives the last ones back, and shows which. */
export default form({
  id: 'sequence',
  title: 'Posuň číselný rad',
  isDisabled: () => ({ priority: reportPriorities.global, type: reportTypes.akcia }),
  forceSetup: true,
  enableProfile: false,
  autoPrint: false,
  payload: { maximize: true },
  options: [
    option((...about) => new FieldList(...about, series).allowUserOverride().setDefault(series()[0]?.id ?? ''), { byId: true })(
      'ciselnyRad',
      'Číselný rad',
    ),
    date('date', 'Dátum vystavenia', { initial: 'dnes' }),
    number('copies', 'Počet čísiel', { initial: 1 }),
    caption('copies-info', '* je možné použiť aj záporné číslo'),
  ],
  collect: async (_data, { value }) => {
    const { ciselnyRad, date: chosen, copies } = value?.print?.[0]?.value ?? {};
    const [pattern = '', start] = String(ciselnyRad?.props?.propValue ?? ciselnyRad?.value ?? '').split(',');
    const day = chosen?.props?.propValue;
    if (!day) throw missing('dátum vystavenia.Tento údaj je povinný.');
    if (!pattern.trim()) throw missing('číselný rad. Tento údaj je povinný.');
    const count = Number(copies?.value) || 0;
    Busy.on();
    try {
      const date = formatDate(new Date(String(day)), 'YYYY-MM-DD');
      return { count, sequences: await postSequence(pattern.trim(), date, Number(start) || 0, count, true) };
    } finally {
      Busy.off();
    }
  },
});
