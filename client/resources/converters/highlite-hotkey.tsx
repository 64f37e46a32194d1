import type { ReactNode } from 'react';
import { foldText } from 'shared/search-text';

/** A label whose letter shows which key, held with Alt, leads to its field. A key that it lacks stands behind it. */
export function highliteHotkey(label: string, key: string): ReactNode {
  if (!label) return label;
  const at = label.toLowerCase().indexOf(key);
  if (at < 0) {
    return (
      <>
        {label} <span className="hk">{key}</span>
      </>
    );
  }
  return (
    <>
      {label.slice(0, at)}
      <span className="ihk">{label[at]}</span>
      {label.slice(at + key.length)}
    </>
  );
}

/** The field of the letter that is pressed with Alt. Slovak letters are on the keys of their plain ones. */
export function fieldOfHotkey<T>(event: KeyboardEvent, fields: readonly (readonly [letter: string, field: T])[]): T | undefined {
  if (!event.altKey || event.ctrlKey || event.shiftKey || event.metaKey) return undefined;
  return fields.find(
    ([letter]) => event.code === `Key${foldText(letter).toUpperCase()}` || event.key.toLowerCase() === foldText(letter),
  )?.[1];
}
