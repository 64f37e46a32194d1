import { form } from './form.ts';

await form('oc');
