import { form } from './form.ts';

await form('t-kupelna-starostlivost');
