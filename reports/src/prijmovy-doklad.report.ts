import { form } from './form.ts';

await form('b-pd');
