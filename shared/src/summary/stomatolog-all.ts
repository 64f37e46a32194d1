import { decideOnVv, severityByDate } from './_rule-helper.ts';

/** A dentist's yearly check, whoever paid for the last one. */
export default decideOnVv([
  {
    chipTag: 'stomatolog-pp',
    $testCtx: { lekarStarostlivost: 'stomatolog' },
    ignoreBillTo: true,
    $findRelevantHr: { vv: ['D02', 'D02a', 'D06'] },
    $pushItem: { label: 'PP', title: 'PP', $severityByNextDue: [{ every: { addN: 12, addUnit: 'months' }, severity: severityByDate }] },
  },
]);
