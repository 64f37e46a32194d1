import { form } from './form.ts';

await form('z-bakteriologicke-vysetrenie');
