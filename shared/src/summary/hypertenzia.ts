import { yearlyCheck } from './_chronic-care.ts';

export default yearlyCheck({
  key: 'hypertenzia',
  label: 'HYPER',
  diagnoses: ['I10*', 'I11*'],
  terms: [{ payer: '25', associations: ['zvld', 'avls'] }, { payer: '24' }, { payer: '27' }],
  isAlwaysShown: true,
});
