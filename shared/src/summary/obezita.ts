import { yearlyCheck } from './_chronic-care.ts';

export default yearlyCheck({
  key: 'obezita',
  label: 'OBEZITA',
  diagnoses: ['E66*'],
  terms: [{ payer: '27' }, { payer: '25' }, { payer: '24' }],
});
