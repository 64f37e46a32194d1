import editHr, { type HrSubject } from './edit-hr.ts';
import { isFromElsewhere } from './from-elsewhere.ts';

/** It may have come to the wrong patient, and whoever wrote it isn't here to take it out again. */
function isOfNobodyHere({ ownerId, __ctx }: HrSubject): boolean {
  const { identities = {}, colleagues } = __ctx?.user ?? {};
  return colleagues !== undefined && isFromElsewhere(ownerId, (code) => Object.hasOwn(identities, code) || Object.hasOwn(colleagues, code));
}

/** What a user may edit he may delete, and laboratory results and what nobody here has written everybody. */
export default (entry: HrSubject, userName: string | undefined): boolean =>
  entry.type === 'lab-results' || editHr(entry, userName) || isOfNobodyHere(entry);
