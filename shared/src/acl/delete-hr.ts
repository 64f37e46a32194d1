import editHr, { type HrSubject } from './edit-hr.ts';

/** It came with an import, perhaps to the wrong patient, and whoever wrote it isn't here to take it out again. */
function isOfNobodyHere({ ownerId = '', __ctx }: HrSubject): boolean {
  const { identities = {}, colleagues } = __ctx?.user ?? {};
  return colleagues !== undefined && ownerId.includes('@') && ![identities, colleagues].some((known) => Object.hasOwn(known, ownerId));
}

/** What a user may edit he may delete, and laboratory results and what nobody here has written everybody. */
export default (entry: HrSubject, userName: string | undefined): boolean =>
  entry.type === 'lab-results' || editHr(entry, userName) || isOfNobodyHere(entry);
