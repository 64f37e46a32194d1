import { declaration } from './form.ts';

await declaration('t-drzanie-zbrane');
