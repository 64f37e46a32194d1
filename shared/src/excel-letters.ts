/** The name of the spreadsheet column after the given one: AB after AA, AAA after ZZ. */
export function nextChar(column: string): string {
  const name = column.toUpperCase();
  const end = name.replace(/Z+$/, '');
  const turned = 'A'.repeat(name.length - end.length);
  if (!end) return `A${turned}`;
  return end.slice(0, -1) + String.fromCharCode(end.charCodeAt(end.length - 1) + 1) + turned;
}
