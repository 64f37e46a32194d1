import { form } from './form.ts';

await form('t-poskytnutie-vykonu');
