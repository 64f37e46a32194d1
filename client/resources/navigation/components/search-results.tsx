import { memo, type ReactNode, useEffect, useRef } from 'react';
import { constructAgeString } from 'shared/cleverData';
import { truncateText } from 'shared/cleverUtils';
import hotkeyMap from '#configs/hotkeyMap';
import { searchBarConfig } from '#configs/searchBarConfig';
import type { SearchItem, SearchState } from '#reducers/search';

export const rowId = (index: number): string => `search-result-${index}`;

/** What can be done with a row, by its position. */
interface RowActions {
  readonly onFocusRow: (index: number) => void;
  readonly onChoose: (index: number) => void;
  readonly onSelect: (index: number) => void;
  readonly onMenu: (index: number) => void;
}

interface Results extends RowActions {
  readonly state: SearchState;
  readonly isAnswered: boolean;
  /** A field waits for one of the results. */
  readonly isFieldSearch: boolean;
  readonly onChangeViewMode: () => void;
  readonly onLeave: () => void;
  readonly children: ReactNode;
}

const MORE = 'Našli sme o mnoho viac výsledkov. Upresnite čo hľadáte.';

/** The results below the search bar. The field keeps the focus while the mouse chooses. */
export function SearchResults({ state, isAnswered, isFieldSearch, onChangeViewMode, onLeave, children, ...given }: Results) {
  const { results, focusedIndex, selectedIds, viewMode, queryInfo, resultsAll, error } = state;
  // Rows are drawn again only when they change themselves, not with every letter that is typed.
  const actions = useRef<RowActions>(given);
  actions.current = given;
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new list begins at its focused row too
  useEffect(() => {
    document.getElementById(rowId(focusedIndex))?.scrollIntoView({ block: 'nearest' });
  }, [focusedIndex, results]);
  const info = queryInfo.length === 0 && !resultsAll ? [MORE] : queryInfo;
  return (
    <>
      <div
        className="search-overlay"
        onMouseDown={(event) => {
          event.preventDefault();
          onLeave();
        }}
      />
      <div className={`search-results ${viewMode}`} onMouseDown={(event) => event.preventDefault()}>
        <div className="info">
          <p role="status">{error ? `${error} [vyhľadávanie]` : isAnswered && info.join(' ')}</p>
          <button type="button" tabIndex={-1} title={`Spôsob zobrazenia (${hotkeyMap.sbChangeViewMode})`} onClick={onChangeViewMode}>
            {viewMode === 'normal' ? 'Zhustené' : 'Bežné'}
          </button>
        </div>
        <div id="search-results" className="list" role="listbox" aria-label="Výsledky" aria-busy={!isAnswered}>
          {results.map((item, index) => (
            <Row
              key={`${item.classId}/${item.itemId}`}
              item={item}
              index={index}
              isFocused={index === focusedIndex}
              isSelected={selectedIds.includes(item.itemId)}
              isFieldSearch={isFieldSearch}
              actions={actions}
            />
          ))}
        </div>
        {!isAnswered && !error && <div className="progress" />}
        <footer>{children}</footer>
      </div>
    </>
  );
}

interface RowProps {
  readonly item: SearchItem;
  readonly index: number;
  readonly isFocused: boolean;
  readonly isSelected: boolean;
  readonly isFieldSearch: boolean;
  readonly actions: { readonly current: RowActions };
}

const textOf = (value: unknown): string => (value === undefined || value === null ? '' : String(value));

const Row = memo(function Row({ item, index, isFocused, isSelected, isFieldSearch, actions }: RowProps) {
  const { classId, disabled, payloadSlim } = item;
  const { birthDate } = (payloadSlim?.props ?? {}) as { readonly birthDate?: string };
  const { ztatuz } = (item.info ?? {}) as { readonly ztatuz?: { readonly isActive?: boolean } };
  const subtitle = classId === 'pacient' && birthDate ? constructAgeString(birthDate) : textOf(item.displaySubtitle);
  const classes = [
    isFocused && 'qv-focused',
    isSelected && 'selected',
    disabled && 'qv-disabled',
    ztatuz?.isActive === false && 'non-active',
    item._cssClass,
  ];
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: keys act in the field
    <div
      id={rowId(index)}
      role="option"
      tabIndex={-1}
      aria-selected={isFocused}
      className={classes.filter(Boolean).join(' ')}
      onClick={() => actions.current.onFocusRow(index)}
      onDoubleClick={() => actions.current.onChoose(index)}
    >
      <button
        type="button"
        tabIndex={-1}
        className="icon"
        title={`typ záznamu: ${classId}\noznačiť?`}
        aria-pressed={isSelected}
        onClick={(event) => {
          event.stopPropagation();
          actions.current.onSelect(index);
        }}
      >
        {isSelected ? 'check_box' : searchBarConfig.iconOf(item) || 'check_box_outline_blank'}
      </button>
      <span className="code">{truncateText(textOf(item.displayCode1), 12)}</span>
      <span className="name">{textOf(item.displayName) || textOf(item.text ?? item.label ?? item.displayDesc1)}</span>
      <span className="soft">{subtitle}</span>
      <span className="code second">{truncateText(textOf(item.displayCode2), 14)}</span>
      {isFieldSearch && (
        <button type="button" tabIndex={-1} className="icon" title="zvoliť" onClick={() => actions.current.onChoose(index)}>
          done
        </button>
      )}
      <button
        id={`${rowId(index)}-menu`}
        type="button"
        tabIndex={-1}
        className="icon"
        title={`Ukáž menu akcií (${hotkeyMap.sbShowAllActions})`}
        onClick={() => setTimeout(() => actions.current.onMenu(index))}
      >
        menu
      </button>
    </div>
  );
});
