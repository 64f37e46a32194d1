import { form } from './form.ts';

await form('t-vykon-cinnosti');
