import { type MouseEvent, useEffect, useState } from 'react';
import { useSelector } from 'react-redux';
import { kbdFull } from 'shared/hotkeyMap';
import { matchesKey } from 'shared/keys';
import { htmlToText } from 'zavuvavez/clean-html';
import { getVeskSections } from 'zavuvavez/vesk-setup';
import { getSectionHotkeys, getStaticEditorButtonsSections } from '#libs/session-editor-helpers';
import { selCurrentUser } from '#reducers/current-user';
import type { Session } from '#resources/entry/session';

const commands = [
  ['undo', 'undo'],
  ['redo', 'redo'],
  ['moveSectionUp', 'arrow_upward'],
  ['moveSectionDown', 'arrow_downward'],
] as const;

/** The caret stays where it is. */
const keepFocus = (event: MouseEvent) => event.preventDefault();

const titleOf = (code: string): string => {
  const type = getVeskSections().find((section) => section.code === code);
  return htmlToText(type?.title().toHtml() ?? '').replace(/[\s\u200b:.]+$/, '') || code;
};

/** Slots 0 to 9 are Ctrl with the digit, 10 to 19 Alt; with Shift the new section looks into the patient's history. */
const keysOf = (slot: number): readonly string[] => {
  const [held, digit] = slot < 10 ? ['ctrl', slot] : ['alt', slot - 10];
  return [`${held}+${digit}`, `${held}+shift+${digit}`];
};

/** Buttons of the editor, and the sections that the user has on keys. */
export function Toolbar({ session }: { readonly session: Session }) {
  const account = useSelector(selCurrentUser);
  const [slots] = useState(() => [...getSectionHotkeys(account)].map(([slot, { data }]) => ({ slot, code: data, keys: keysOf(slot) })));
  const [buttons] = useState(() => getStaticEditorButtonsSections(account));

  useEffect(() => {
    const { el } = session.editor;
    const press = (event: KeyboardEvent) => {
      const slot = slots.find(({ keys }) => keys.some((combination) => matchesKey(combination, event)));
      if (!slot) return;
      event.preventDefault();
      event.stopPropagation();
      session.appendSection(slot.code, event.shiftKey);
    };
    el.addEventListener('keydown', press);
    return () => el.removeEventListener('keydown', press);
  }, [session, slots]);

  return (
    <div className="toolbar" role="toolbar" aria-label="Funkcie editora" onMouseDown={keepFocus}>
      {commands.map(([binding, icon]) => (
        <button key={binding} type="button" title={kbdFull[binding].t} onClick={() => session.editor.press(binding)}>
          <span className="icon" aria-hidden="true">
            {icon}
          </span>
        </button>
      ))}
      {buttons.map((code) => (
        <button key={code} type="button" className="section" title={`Vložiť sekciu ${code}`} onClick={() => session.appendSection(code)}>
          {code}
        </button>
      ))}
      {slots.map(({ slot, code, keys: [keys = ''] }) => (
        <button
          key={`slot-${slot}`}
          type="button"
          data-hotkey-item={slot}
          className="section"
          onClick={({ shiftKey }) => session.appendSection(code, shiftKey)}
        >
          <kbd>{keys}</kbd>
          <span className="truncated">{titleOf(code)}</span>
        </button>
      ))}
    </div>
  );
}
