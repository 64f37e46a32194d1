import { secondForm } from './form.ts';

await secondForm('u-umrtie');
