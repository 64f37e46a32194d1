import { validator } from './validator.ts';

export default validator('validateKapitacia', ({ patient, entry: { data = {} } }) => [
  ...(data.kp && data.xkp ? ['dekurz nemǒže obsahovať kapitáciu a zároveň zrušenie kapitácie'] : []),
  ...(data.kp && patient.billTo === '0' ? ['dekurz obsahuje kapitáciu ale pacient je samoplatca'] : []),
]);
