import { reportPriorities } from 'shared/cs/entries';
import { onlyForAdmin } from '#reducers/current-user';
import UiMsg from '#resources/UiMsg';
import { postRekap } from '#sagas/apis/md-patient';
import { offered, question } from './action.ts';
import { date, doctors, text, untilAsked, yesNo } from './options.ts';

const fields = [
  date('dFrom', 'Odo dňa', { missing: undefined }),
  text('fromLekar', 'Pôvodný lekár', { missing: '' }),
  doctors('toLekar', 'Na lekára', { missing: undefined }),
  yesNo('allowWrite', 'vykonaj zmeny!', { initial: 0 }),
];

/** Registers the patients of one doctor with another. Whoever opens it again is asked again whether he means it. */
export default question({
  id: 'rekap',
  title: 'Presunúť kapitovaných pacientov',
  isDisabled: (_data, { cStore }) => !onlyForAdmin(cStore) || offered(reportPriorities.global),
  fields,
  dialog: { section: ['opts', 'Presunúť kapitáciu pacientov'], dontSave: false, modifyValueBefore: untilAsked('opts', 'allowWrite') },
  send: async (_given, { dFrom, fromLekar, toLekar, allowWrite }) => {
    const missing = !dFrom ? 'Odo dňa' : !fromLekar ? 'Pôvodný lekár' : !toLekar ? 'Na lekára' : undefined;
    if (missing) throw new UiMsg({ text: `Chyba tlače: Chýba údaj "${missing}"` });
    await postRekap({ dFrom, fromLekar, toLekar, dryRun: Number(allowWrite) !== 1 });
  },
});
