import { type AriaRole, type FocusEventHandler, type KeyboardEvent, type MouseEvent, type Ref, useLayoutEffect, useRef } from 'react';
import { EditorLineCtl } from 'zavuvavez/editor-line';

interface EditorLineProps {
  /** Where focus, selection and the list of completions are asked for. */
  readonly ref: Ref<EditorLineCtl>;
  /** The line as plain text. */
  readonly value: string;
  readonly onChange: (value: string) => void;
  /** What completes a word that begins with "@". */
  readonly dropdownItems: readonly string[];
  readonly placeholder: string;
  readonly onFocus?: FocusEventHandler;
  readonly onCtrlEnter: () => void;
  /** The icon at the left. */
  readonly iconTitle: string;
  readonly onIconAction: (event: MouseEvent) => void;
  /** The button at the right; without it there is none. */
  readonly onAction?: ((event: MouseEvent | KeyboardEvent) => void) | undefined;
  readonly actionIcon?: string;
  readonly actionTitle: string;
  /** What the line is to those who can't see it. */
  readonly role: AriaRole;
  readonly aria: Readonly<Record<`aria-${string}`, string | number | boolean | undefined>>;
}

const BLANK = '\u00a0';
const plain = (text: string): string => text.replaceAll(BLANK, ' ');

/** One line of text in which words that begin with "@" are marked and completed. The controller owns what is in it. */
export function EditorLine({ ref, value, onChange, dropdownItems, onCtrlEnter, onAction, ...props }: EditorLineProps) {
  const host = useRef<HTMLDivElement>(null);
  const line = useRef<EditorLineCtl>(null);
  const ctrlEnter = useRef(onCtrlEnter);
  ctrlEnter.current = onCtrlEnter;

  // biome-ignore lint/correctness/useExhaustiveDependencies: the controller is made once
  useLayoutEffect(() => {
    const el = host.current as HTMLDivElement;
    const ctl = new EditorLineCtl(el, undefined, { editorDropdownItems: dropdownItems });
    line.current = ctl;
    if (typeof ref === 'function') ref(ctl);
    else if (ref) ref.current = ctl;
    const tell = () => ctrlEnter.current();
    el.addEventListener('ctrlEnter', tell);
    return () => {
      el.removeEventListener('ctrlEnter', tell);
      ctl.destroy();
    };
  }, []);

  // Before the next key. What the user has typed is there already.
  useLayoutEffect(() => {
    const ctl = line.current;
    if (!ctl || plain(ctl.elEdit.textContent ?? '') === plain(value)) return;
    ctl.elEdit.textContent = value.replaceAll(' ', BLANK);
    ctl.fixVisual();
    if (document.activeElement === ctl.elEdit) ctl.setCaretAtEnd();
  }, [value]);

  const onButtonKey = (event: KeyboardEvent) => {
    if (event.key !== ' ') return;
    event.preventDefault();
    event.stopPropagation();
    onAction?.(event);
  };
  return (
    <div ref={host} className="editor-single">
      <button type="button" className="icon" tabIndex={-1} title={props.iconTitle} onClick={props.onIconAction}>
        search
      </button>
      <div
        contentEditable
        spellCheck={false}
        role={props.role}
        tabIndex={0}
        data-placeholder={props.placeholder}
        {...props.aria}
        onInput={({ currentTarget }) => onChange(plain(currentTarget.textContent ?? ''))}
        onFocus={props.onFocus}
      />
      {onAction && (
        <button
          type="button"
          className="icon action"
          title={props.actionTitle}
          data-clicks="once"
          onClick={onAction}
          onKeyDown={onButtonKey}
        >
          {props.actionIcon ?? 'add'}
        </button>
      )}
    </div>
  );
}
