import { form } from './form.ts';

await form('t-prikaz-na-prepravu');
