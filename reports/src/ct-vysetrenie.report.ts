import { form } from './form.ts';

await form('z-ct-vysetrenie');
