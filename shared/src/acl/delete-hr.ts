import editHr, { type HrSubject } from './edit-hr.ts';

/** What a user may edit he may delete, and laboratory results everybody. */
export default (entry: HrSubject, userName: string | undefined): boolean => entry.type === 'lab-results' || editHr(entry, userName);
