import { form } from './form.ts';

await form('t-preukaz-trvania-dpn');
