import { reportPriorities } from 'shared/cs/entries';
import { form, NO_ENTRY } from './form.ts';
import { yesNo } from './options.ts';

export default form({
  id: 'informovany-suhlas-jednoduchy',
  title: 'Informovaný súhlas - jednoduchý',
  isDisabled: ({ s }) => (s ? { priority: reportPriorities.patient } : NO_ENTRY),
  options: [yesNo('datumoff', 'Vypni tlač dátumu')],
});
