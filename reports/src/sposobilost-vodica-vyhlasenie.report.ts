import { declaration } from './form.ts';

await declaration('t-sposobilost-vodica');
