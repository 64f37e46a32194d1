import { form } from './form.ts';

await form('kp');
