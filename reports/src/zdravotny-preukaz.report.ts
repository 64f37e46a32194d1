import { form } from './form.ts';

await form('t-zdravotny-preukaz');
