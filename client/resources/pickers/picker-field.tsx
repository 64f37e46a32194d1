import 'zavuvavez/date-picker.css';
import { TextInput } from '@mantine/core';
import { type KeyboardEvent, type ReactNode, useEffect, useRef, useState } from 'react';
import { formatDate } from 'shared/dates';
import { matchesKey } from 'shared/keys';
import type { Picker } from 'zavuvavez/date-picker';
import hotkeyMap from '#configs/hotkeyMap';

export interface PickedDateProps {
  readonly id?: string;
  readonly className?: string;
  readonly title?: string;
  readonly label?: string;
  /** Names a field that shows no label. */
  readonly 'aria-label'?: string;
  readonly 'data-focus'?: boolean;
  readonly disabled?: boolean;
  readonly value: Date | null;
  /** Gets null when the text was deleted, and nothing when it can't be read. Such a text stays to be corrected. */
  readonly onChange: (value: Date | null | undefined) => void;
  /** What is wrong with the value, in the eyes of the form. */
  readonly error?: ReactNode;
  /** How the value is shown. */
  readonly format?: string;
}

export type Take = (picked: Date | string) => void;

interface PickerFieldProps extends PickedDateProps {
  readonly format: string;
  /** The icon that opens the picker, and what it opens. */
  readonly icon: string;
  readonly opens: string;
  /** Answers the date, or what is wrong with the text. */
  readonly read: (text: string) => Date | string;
  /** Opens the picker at the field, and gives `take` what was picked, or why that can't be. */
  readonly pick: (input: HTMLInputElement, take: Take) => Picker;
}

/** A text that stands for a moment: typed, and read when the field is left or on Enter, or picked from a popup. */
export function PickerField(props: PickerFieldProps) {
  const { value, onChange, format, icon, opens, read, pick, error, disabled, ...shownAs } = props;
  const input = useRef<HTMLInputElement>(null);
  const picker = useRef<Picker>(undefined);
  const [typed, setTyped] = useState<string>();
  const [problem, setProblem] = useState<string>();
  const shown = value ? formatDate(value, format) : '';
  const [known, setKnown] = useState(shown);
  if (shown !== known) {
    setKnown(shown);
    // Another value replaces what was typed. The text because of which there is none any more stays.
    if (shown || !problem) {
      setTyped(undefined);
      setProblem(undefined);
    }
  }
  const closePicker = () => {
    picker.current?.close();
    picker.current = undefined;
  };
  useEffect(() => () => picker.current?.close(), []);

  /** Answers whether the text can stand. */
  const commit = (): boolean => {
    if (typed === undefined) return true;
    const date = typed.trim() ? read(typed) : null;
    const isWrong = typeof date === 'string';
    setProblem(isWrong ? date : undefined);
    if (isWrong) onChange(undefined);
    else if (!date || formatDate(date, format) !== shown) {
      setTyped(undefined);
      onChange(date);
    }
    return !isWrong;
  };
  const open = () => {
    if (!input.current) return;
    input.current.focus();
    closePicker();
    picker.current = pick(input.current, (picked) => {
      setTyped(undefined);
      const isWrong = typeof picked === 'string';
      setProblem(isWrong ? picked : undefined);
      if (!isWrong) onChange(picked);
    });
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // A form must not be confirmed over a text that says nothing to it.
    if (event.key === 'Enter' && !commit()) event.preventDefault();
    if (!matchesKey(hotkeyMap.openSearchableField, event.nativeEvent)) return;
    event.preventDefault();
    open();
  };
  return (
    <TextInput
      {...shownAs}
      ref={input}
      autoComplete="off"
      spellCheck={false}
      disabled={disabled ?? false}
      value={typed ?? shown}
      error={problem ?? error}
      onChange={({ currentTarget }) => {
        closePicker();
        setTyped(currentTarget.value);
        setProblem(undefined);
      }}
      onBlur={() => {
        closePicker();
        commit();
      }}
      onKeyDown={onKeyDown}
      rightSection={
        !disabled && (
          <button type="button" className="icon" tabIndex={-1} aria-label={opens} onClick={open}>
            {icon}
          </button>
        )
      }
    />
  );
}
