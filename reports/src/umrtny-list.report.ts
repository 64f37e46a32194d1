import { form } from './form.ts';

await form('u-umrtie');
