import { foldText } from 'shared/search-text';

/** A label whose letter shows which key, held with Alt, leads to its field. */
export function HotLetter({ text, letter }: { readonly text: string; readonly letter: string }) {
  const at = text.toLowerCase().indexOf(letter);
  if (at < 0) return text;
  return (
    <>
      {text.slice(0, at)}
      <span className="hk">{text[at]}</span>
      {text.slice(at + 1)}
    </>
  );
}

/** The field of the letter that is pressed with Alt. Slovak letters are on the keys of their plain ones. */
export function fieldOfHotLetter<T>(event: KeyboardEvent, fields: readonly (readonly [letter: string, field: T])[]): T | undefined {
  if (!event.altKey || event.ctrlKey || event.shiftKey || event.metaKey) return undefined;
  return fields.find(
    ([letter]) => event.code === `Key${foldText(letter).toUpperCase()}` || event.key.toLowerCase() === foldText(letter),
  )?.[1];
}
