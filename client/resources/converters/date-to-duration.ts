import { type DateUnit, dateDifference } from 'shared/dates';

/** How many whole days, or other units, have passed since a date. */
export const dateToDuration = (from: Date | string, unit: DateUnit = 'days', until: Date | string = new Date()): number =>
  dateDifference(new Date(until), new Date(from), unit);
