import { form } from './form.ts';

await form('xkp');
