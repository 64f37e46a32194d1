/** Pure functions that read the codes written into patients and entries, and small ones over texts and numbers. */
export * from './clever-utils/doctors.ts';
export * from './clever-utils/patient-codes.ts';
export * from './clever-utils/practice.ts';
export * from './clever-utils/texts.ts';
export * from './clever-utils/vv-check.ts';
