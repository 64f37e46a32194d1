import { form } from './form.ts';

await form('t-sposobilost-vodica');
