import { TextInput } from '@mantine/core';
import { type KeyboardEvent, useRef, useState } from 'react';
import { actionDropdown } from '#resources/components/action-dropdown';
import { Icon } from '#resources/components/icon.tsx';

interface SearchSelectFieldProps {
  readonly label: string;
  readonly placeholder?: string;
  /** A Material icon before the field. */
  readonly icon?: string;
  readonly choices: readonly { readonly id: string; readonly text: string }[];
  /** The id of the choice. */
  readonly value: string;
  readonly onChange: (value: string) => void;
  /** A text that is no choice is a value too. */
  readonly takesOther?: boolean;
}

/** One of many: typing narrows the list down, arrows and Enter or the mouse choose. */
export function SearchSelectField({ icon, choices, value, onChange, takesOther = false, ...field }: SearchSelectFieldProps) {
  const input = useRef<HTMLInputElement>(null);
  const hasList = useRef(false);
  const [typed, setTyped] = useState<string>();
  const shown = choices.find(({ id }) => id === value)?.text ?? (takesOther ? value : '');

  const open = () => {
    input.current?.focus();
    const items = choices.map(({ id, text }) => ({
      id,
      label: text,
      icon: false as const,
      callback: () => {
        setTyped(undefined);
        onChange(id);
      },
    }));
    const focusIdx = Math.max(
      0,
      choices.findIndex(({ id }) => id === value),
    );
    const onClose = () => {
      hasList.current = false;
    };
    actionDropdown.open(input.current?.parentElement, items, { focusIdx, onClose });
    hasList.current = actionDropdown.isOpen();
  };
  const close = () => hasList.current && actionDropdown.dropdown.close();

  const search = (text: string) => {
    setTyped(text);
    if (takesOther) onChange(text);
    if (!hasList.current) open();
    const { positions, best } = actionDropdown.filterItems(text);
    // What was found for less of the text isn't meant any more.
    if (positions.length === 0) return close();
    actionDropdown.dropdown.filterItems(positions, best);
    // Enter takes the text as it is, until a choice was made by the arrows.
    if (takesOther) actionDropdown.dropdown._gotoItem(undefined);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'ArrowDown' || hasList.current) return;
    event.preventDefault();
    open();
  };
  return (
    <TextInput
      {...field}
      ref={input}
      autoComplete="off"
      spellCheck={false}
      value={typed ?? shown}
      onChange={({ currentTarget }) => search(currentTarget.value)}
      onKeyDown={onKeyDown}
      onBlur={() => {
        close();
        setTyped(undefined);
      }}
      leftSection={icon && <Icon name={icon} />}
      rightSection={
        choices.length > 0 && (
          <button type="button" className="icon" tabIndex={-1} aria-label={`${field.label}: zoznam`} onClick={open}>
            arrow_drop_down
          </button>
        )
      }
    />
  );
}
