/** A text as searches compare it: in small letters, without accents. */
export const foldText = (text: string): string => text.normalize('NFD').replace(/\p{M}/gu, '').toLowerCase();

/** Whether the text holds any of the words, however they are accented. */
export function textSearch(text: string | null | undefined, words: string | readonly string[]): boolean {
  const list = typeof words === 'string' ? (words ? words.split(' ') : []) : words;
  const folded = foldText(text ?? '');
  return folded !== '' && list.some((word) => folded.includes(foldText(word)));
}
