import { form } from './form.ts';

await form('entev');
