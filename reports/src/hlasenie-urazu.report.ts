import { form } from './form.ts';

await form('uraz');
