import { form } from './form.ts';

await form('z-mr-vysetrenie');
