import { type ReactNode, useEffect, useRef } from 'react';
import { foldText } from 'shared/search-text';
import { type DialogController, openDialogs } from '#services/dialogs';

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
function fieldOfHotkey<T>(event: KeyboardEvent, fields: readonly (readonly [letter: string, field: T])[]): T | undefined {
  if (!event.altKey || event.ctrlKey || event.shiftKey || event.metaKey) return undefined;
  return fields.find(
    ([letter]) => event.code === `Key${foldText(letter).toUpperCase()}` || event.key.toLowerCase() === foldText(letter),
  )?.[1];
}

/** Does in a dialog what the letters stand for that are pressed with Alt, unless another dialog lies over it. */
export function useAltKeys(dialog: DialogController<never>, keys: readonly (readonly [letter: string, run: () => unknown])[]): void {
  const latest = useRef(keys);
  latest.current = keys;
  useEffect(() => {
    const onKey = (event: KeyboardEvent) => {
      const top = openDialogs().at(-1);
      const run = top && top.dialog !== dialog ? undefined : fieldOfHotkey(event, latest.current);
      if (!run) return;
      event.preventDefault();
      event.stopPropagation();
      run();
    };
    document.addEventListener('keydown', onKey, { capture: true });
    return () => document.removeEventListener('keydown', onKey, { capture: true });
  }, [dialog]);
}
