import { pregnancyDiagnoses, pregnancyOf } from './_pregnancy.ts';
import { decideOnVv, type RuleContext } from './_rule-helper.ts';
import type { SummaryRun } from './run.ts';

/** The last counselling of this pregnancy: one before it was about another child. */
function lastCounselling({ relevantHr }: RuleContext, { summary }: SummaryRun): Date | undefined {
  const { pm } = pregnancyOf(summary);
  const visit = relevantHr && new Date(relevantHr.time);
  return visit && pm && visit < pm ? undefined : visit;
}

function weeksToNext(context: RuleContext, run: SummaryRun): number {
  if (!lastCounselling(context, run)) return 12;
  return (pregnancyOf(run.summary).tt ?? 0) < 36 ? 4 : 1;
}

/** The next counselling of a pregnant woman: weekly towards the end. */
export default decideOnVv([
  {
    chipTag: 'gyn-poradne',
    $testCtx: { lekarStarostlivost: 'gynekolog', td: pregnancyDiagnoses },
    $findRelevantHr: { vv: ['102', '103'], vd: ['Z34*', 'Z35*'] },
    $pushItem: {
      label: 'TP',
      title: 'tehotenské poradne',
      $calcStartDate: (context, run) => lastCounselling(context, run) ?? pregnancyOf(run.summary).pm,
      $severityByNextDue: [{ every: { addN: weeksToNext, addUnit: 'weeks' }, severity: 3 }],
    },
  },
]);
