import { pregnancyDiagnoses, pregnancyOf } from './_pregnancy.ts';
import { decideOnVv, severityByDate } from './_rule-helper.ts';

const gynaecologist = { lekarStarostlivost: 'gynekolog' };

/** A woman's preventive checks, and when her maternity leave begins. */
export default decideOnVv([
  {
    chipTag: 'gyn-pp',
    $testCtx: gynaecologist,
    $findRelevantHr: { vv: '157', vd: 'Z01.4' },
    $pushItem: { label: 'PP', title: 'PP', $severityByNextDue: [{ every: { addN: 12, addUnit: 'months' }, severity: severityByDate }] },
  },
  {
    chipTag: 'gyn-sono',
    $testCtx: gynaecologist,
    $findRelevantHr: { vv: '5308', vd: 'Z01.4' },
    $pushItem: { label: 'SONO PP', $severityByNextDue: [{ every: { addN: 24, addUnit: 'months' }, severity: severityByDate }] },
  },
  {
    chipTag: 'gyn-materska',
    $testCtx: { ...gynaecologist, td: pregnancyDiagnoses },
    $findRelevantHr: { vd: ['Z34*', 'Z35*'] },
    $pushItem: {
      label: 'MD',
      title: 'Materská dovolenka',
      $calcStartDate: (_, { summary }) => pregnancyOf(summary).pm,
      $severityByNextDue: [
        { $test: { vd: 'Z35*' }, every: { addN: 32, addUnit: 'weeks' }, severity: 2 },
        { $test: { vd: 'Z34*' }, every: { addN: 34, addUnit: 'weeks' }, severity: 3 },
      ],
    },
  },
]);
