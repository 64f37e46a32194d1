import { useEffect, useRef } from 'react';
import { matchesKey } from 'shared/keys';
import type { Appointment } from 'shared/md';

export interface EditedTitle {
  readonly appointment: Appointment;
  /** Where the appointment stands in the window. */
  readonly at: DOMRect;
}

interface TitleEditorProps extends EditedTitle {
  readonly onClose: () => void;
  readonly onChange: (appointment: Appointment) => void;
  readonly onDoubleClick: () => void;
}

const LEAST_HEIGHT = 64;
const LEAST_WIDTH = 180;
const LONGEST_CLICK = 500;

/** Title and note of an appointment, written at its place: the first line is the title. Escape gives up what was written. */
export function TitleEditor({ appointment, at, onClose, onChange, onDoubleClick }: TitleEditorProps) {
  const before = [appointment.title, appointment.description].filter(Boolean).join('\n');
  const field = useRef<HTMLTextAreaElement>(null);
  const isOver = useRef(false);
  useEffect(() => {
    const { current: element } = field;
    element?.focus();
    element?.setSelectionRange(before.length, before.length);
  }, [before]);

  const finish = useRef((_isKept: boolean) => {});
  useEffect(() => {
    // The calendar keeps the focus where it is. The click that ends the writing does nothing else.
    const onPointer = ({ target }: Event) => {
      if (target === field.current) return;
      const swallow = (event: Event) => event.stopPropagation();
      document.addEventListener('click', swallow, { capture: true, once: true });
      setTimeout(() => document.removeEventListener('click', swallow, { capture: true }), LONGEST_CLICK);
      finish.current(true);
    };
    document.addEventListener('pointerdown', onPointer, { capture: true });
    return () => document.removeEventListener('pointerdown', onPointer, { capture: true });
  }, []);

  const end = (isKept: boolean) => {
    if (isOver.current) return;
    isOver.current = true;
    const text = field.current?.value.trimEnd() ?? before;
    onClose();
    if (!isKept || text === before) return;
    const [title = '', ...description] = text.split('\n');
    // Beside a note the title goes on following patient and type, and one that hides the name hides it.
    const isTyped = appointment.customTitle || title !== appointment.title;
    onChange({ ...appointment, title, description: description.join('\n') || null, ...(isTyped && { customTitle: true }) });
  };
  finish.current = end;
  return (
    <textarea
      ref={field}
      className="title-editor"
      aria-label="Názov a poznámka termínu"
      defaultValue={before}
      style={{ left: at.left, top: at.top, width: Math.max(at.width, LEAST_WIDTH), height: Math.max(at.height, LEAST_HEIGHT) }}
      onBlur={() => end(true)}
      onDoubleClick={() => {
        end(true);
        onDoubleClick();
      }}
      onKeyDown={(event) => {
        event.stopPropagation();
        if (event.key === 'Escape') end(false);
        else if (matchesKey('alt+enter', event.nativeEvent)) end(true);
        else return;
        event.preventDefault();
      }}
    />
  );
}
