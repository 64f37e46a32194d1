import { TextInput, type TextInputProps } from '@mantine/core';
import { useEffect, useRef } from 'react';
import { matchesKey } from 'shared/keys';
import type { SearchItem } from 'shared/search-result';
import { ExpandHistory, type PickedValue } from 'zavuvavez/expand-history';
import hotkeyMap from '#configs/hotkeyMap';
import { eventAggregator } from '#libs/page-events';
import { dispatch } from '#libs/store';
import { statusBarMessage } from '#reducers/app';
import { endCharacter, sagaSearchEmit } from '#reducers/search';

/** What was picked before is offered first. Diagnoses share that with the entry, which remembers them itself. */
const picks = {
  mesto: new ExpandHistory('demographics_mesto'),
  stat: new ExpandHistory('demographics_stat'),
  diagnoza: new ExpandHistory('vd'),
};
export type FieldSource = keyof typeof picks;

const SEARCH_HINT = 'Stlačte <kbd>ctrl</kbd>+<kbd>medzera</kbd> ak chcete údaj vyhľadať';

interface SearchableProps extends TextInputProps {
  readonly onSearch?: (() => void) | undefined;
}

/** A text that can also be looked up in the search bar, by key or double click. */
export function SearchableInput({ onSearch, className = '', onBlur, ...input }: SearchableProps) {
  if (!onSearch) return <TextInput {...input} className={className} onBlur={onBlur} />;
  return (
    <TextInput
      {...input}
      className={`${className} searchable`}
      onFocus={() => dispatch(statusBarMessage({ message: { text: SEARCH_HINT } }))}
      onBlur={(event) => {
        dispatch(statusBarMessage());
        onBlur?.(event);
      }}
      onDoubleClick={onSearch}
      onKeyDown={(event) => {
        if (!matchesKey(hotkeyMap.openSearchableField, event.nativeEvent)) return;
        event.preventDefault();
        onSearch();
      }}
    />
  );
}

interface Asking<F> {
  readonly token: number;
  readonly field: F;
  readonly source: FieldSource;
  readonly record: unknown;
}

interface FieldSearch<F> {
  readonly take: (field: F, item: SearchItem) => void;
  readonly focus: (field: F) => void;
  /** Whose form it is. What was asked for one record is not written into another. */
  readonly record?: () => unknown;
}

/** Lets the search bar find the value of a form's field. */
export function useFieldSearch<F extends string>(search: FieldSearch<F>): (field: F, source: FieldSource) => void {
  const asking = useRef<Asking<F>>(undefined);
  const form = useRef(search);
  form.current = search;
  useEffect(
    () =>
      eventAggregator.subscribe('search_result_selected', ({ token, item }) => {
        const { current } = asking;
        if (!current || token !== current.token) return;
        asking.current = undefined;
        setTimeout(() => {
          const { take, focus, record } = form.current;
          if (current.record !== record?.()) return;
          if (item) take(current.field, item);
          focus(current.field);
          if (!item || current.source === 'diagnoza') return;
          const { expandHistory: _mark, label: _label, ...picked } = item;
          void picks[current.source].addValue({ ...picked, text: item.displayName ?? '' } as PickedValue);
        });
      }),
    [],
  );
  return async (field, source) => {
    const current = { token: Date.now(), record: form.current.record?.(), field, source };
    asking.current = current;
    const known = await picks[source].getValues();
    if (asking.current !== current) return;
    const results = known.map((pick) => ({ ...pick, expandHistory: true })) as unknown as [];
    const query = `@${source}${endCharacter}`;
    dispatch(sagaSearchEmit({ query, token: current.token, isOpen: true, focusEditor: true, follow: false, results }));
  };
}
