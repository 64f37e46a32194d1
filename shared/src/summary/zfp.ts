import { formatDate } from '../dates.ts';
import { decideOnVv, itemFactMinimal } from './_rule-helper.ts';

/** The latest measurements. */
export default decideOnVv([
  {
    chipTag: 'zfp',
    $latestRelevantFact: { $arrayId: 'zfp' },
    $testCtx2: ({ latestRelevantFact }) => Boolean(latestRelevantFact),
    $pushItem: {
      label: ({ latestRelevantFact }) => formatDate(new Date(latestRelevantFact?.dHr ?? ''), 'MM/YY'),
      $itemData: itemFactMinimal,
    },
  },
]);
