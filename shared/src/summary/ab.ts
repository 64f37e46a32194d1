import { decideOnVv, itemFactMinimal } from './_rule-helper.ts';

/** What the patient abuses or has abused. */
export default decideOnVv([
  {
    chipTag: 'ab',
    $collectRelevantFacts: { $arrayId: 'ab' },
    $testCtx2: ({ allRelevantFacts }) => allRelevantFacts.length > 0,
    $pushItem: { label: 'Abúzy', $itemData: itemFactMinimal },
  },
]);
