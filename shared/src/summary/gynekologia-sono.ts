import { moveDate, startOf } from '../dates.ts';
import { pregnancyDiagnoses, pregnancyOf } from './_pregnancy.ts';
import { decideOnVv, severityByDate } from './_rule-helper.ts';

/** The weeks after the last menstruation in which a pregnant woman has an ultrasound. */
const WEEKS = [10, 20, 30, 35];

/** How many ultrasounds a pregnant woman has had, and the next one. */
export default decideOnVv([
  {
    chipTag: 'gyn-sono',
    $testCtx: { lekarStarostlivost: 'gynekolog', td: pregnancyDiagnoses },
    $pushItem: {
      label: (_, { summary }) => `SONO Teh. (${pregnancyOf(summary).sonoGvCount})`,
      title: (_, { summary }) => `počet tehotenských SONO od poslednej PM: ${pregnancyOf(summary).sonoGvCount}`,
      $calcNextDue: (_, { summary }) => {
        const { pm } = pregnancyOf(summary);
        const today = startOf(new Date(), 'd');
        const d = pm && WEEKS.map((weeks) => moveDate(pm, weeks, 'w')).find((date) => date >= today);
        return { d, severity: d ? severityByDate(d) : 1, fixStartD: pm?.toISOString() };
      },
    },
  },
]);
