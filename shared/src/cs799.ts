import groups from './cs799.json';

/**
 * Diagnosis groups: the group (1 to 147) of a diagnosis code, written in lower case without its dot. The data file holds
 * the codes known so far; the whole table can take its place as it is.
 */
export const cs799: { readonly [diagnosis: string]: number } = groups;
