import { form } from './form.ts';

await form('z-ultrazvukove-vysetrenie');
