/** The note of a waiting patient when a colleague has written there too: the words of both. */
export function joinNotes(before = '', mine = '', theirs = ''): string {
  if (!theirs || theirs === before || mine.startsWith(theirs)) return mine;
  if (!mine || mine === before) return theirs;
  const added = mine.startsWith(before) ? mine.slice(before.length) : mine;
  return theirs + (/^[\s,.;]/.test(added) ? '' : ', ') + added;
}
