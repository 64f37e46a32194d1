/** The code lists of the domain. Each list can also be taken from its own file. */
export * from './cs/care.ts';
export * from './cs/entries.ts';
export * from './cs/practice.ts';
