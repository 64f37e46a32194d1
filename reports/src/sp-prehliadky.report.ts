import { form } from './form.ts';

await form('t-sp-prehliadky');
