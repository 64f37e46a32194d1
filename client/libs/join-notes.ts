/** The note of a waiting patient when a colleague has written there too: the words of both. */
export function joinNotes(before = '', mine = '', theirs = ''): string {
  if (!theirs || theirs === before || mine.startsWith(theirs)) return mine;
  if (!mine || mine === before) return theirs;
  const isAddition = mine.startsWith(before);
  // What was corrected doesn't stand beside its correction.
  if (!isAddition && theirs.startsWith(before)) return mine + theirs.slice(before.length);
  const added = isAddition ? mine.slice(before.length) : mine;
  return theirs + (/^[\s,.;]/.test(added) ? '' : ', ') + added;
}
