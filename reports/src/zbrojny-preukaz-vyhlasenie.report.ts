import { form } from './form.ts';

await form('t-drzanie-zbrane');
