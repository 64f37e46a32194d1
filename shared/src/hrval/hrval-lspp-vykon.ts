import { isFreeDay } from '../calendar-helper.ts';
import { timeInRange } from '../time-helper.ts';
import { validator } from './validator.ts';

/** The emergency service reports a procedure for the night, and another one for free days. */
export default validator('validateLSPPVykon', ({ entry, helper }) => {
  const time = new Date(entry.time);
  const wanted = timeInRange(time, '07:00', '19:00') ? isFreeDay(time) && '5' : '6';
  return wanted && !helper.vvList.includes(wanted) && `LSPP: chýbajúci výkon, kód ${wanted}`;
});
