/**
 * Whether a record came with a patient from another practice: whoever wrote it has never worked at this server. It counts and is billed
 * there, and nobody can change it here. The database is asked the same by `WRITTEN_HERE`.
 */
export const isFromElsewhere = (ownerId: unknown, worksHere: (identity: string) => boolean): boolean =>
  typeof ownerId === 'string' && ownerId.includes('@') && !worksHere(ownerId);
