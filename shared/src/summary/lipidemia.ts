import { yearlyCheck } from './_chronic-care.ts';

export default yearlyCheck({
  key: 'lipidemia',
  label: 'LIPID',
  diagnoses: ['E78*'],
  terms: [{ payer: '25' }, { payer: '24' }, { payer: '27' }],
  tdActive: true,
  isAlwaysShown: true,
});
