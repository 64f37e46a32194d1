/** A text as searches compare it: in small letters, without accents. */
export const foldText = (text: string): string => text.normalize('NFD').replace(/\p{M}/gu, '').toLowerCase();

/** The words and numbers of a text, without signs. A plus may be a finding. */
export const wordsOf = (text: string): readonly string[] => foldText(text).match(/[\p{L}\p{N}+]+/gu) ?? [];

/** Whether the text holds any of the words, however they are accented. */
export function textSearch(text: string | null | undefined, words: string | readonly string[]): boolean {
  const list = typeof words === 'string' ? (words ? words.split(' ') : []) : words;
  const folded = foldText(text ?? '');
  return folded !== '' && list.some((word) => folded.includes(foldText(word)));
}
