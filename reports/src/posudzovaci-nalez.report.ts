import { form } from './form.ts';

await form('t-posudzovaci-nalez');
