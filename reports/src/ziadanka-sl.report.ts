import { form } from './form.ts';

await form('z-ct-vysetrenie', 'z-rtg', 'z-ultrazvukove-vysetrenie');
