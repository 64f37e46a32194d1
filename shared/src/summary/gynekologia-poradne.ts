import { pregnancyDiagnoses, pregnancyOf } from './_pregnancy.ts';
import { decideOnVv } from './_rule-helper.ts';

/** The next counselling of a pregnant woman: weekly towards the end. */
export default decideOnVv([
  {
    chipTag: 'gyn-poradne',
    $testCtx: { lekarStarostlivost: 'gynekolog', td: pregnancyDiagnoses },
    $findRelevantHr: { vv: ['102', '103'], vd: ['Z34*', 'Z35*'] },
    $pushItem: {
      label: 'TP',
      title: 'tehotenské poradne',
      $calcStartDate: ({ relevantHr }, { summary }) => (relevantHr ? new Date(relevantHr.time) : pregnancyOf(summary).pm),
      $severityByNextDue: [
        { $test: { foundRelevantHr: false }, every: { addN: 12, addUnit: 'weeks' }, severity: 3 },
        {
          $test: { foundRelevantHr: true },
          every: { addN: (_, { summary }) => ((pregnancyOf(summary).tt ?? 0) < 36 ? 4 : 1), addUnit: 'weeks' },
          severity: 3,
        },
      ],
    },
  },
]);
