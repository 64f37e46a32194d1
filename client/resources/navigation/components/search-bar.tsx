import { type FocusEvent, type KeyboardEvent, useEffect, useRef, useState } from 'react';
import { useSelector } from 'react-redux';
import { constructAgeString } from 'shared/cleverData';
import { matchesKey } from 'shared/keys';
import type { SearchItem } from 'shared/search-result';
import hotkeyMap from '#configs/hotkeyMap';
import { createCbGotoPatient } from '#libs/callback-repo';
import { eventAggregator } from '#libs/page-events';
import { globalStore } from '#libs/store';
import { setVmRef, unsetVmRef } from '#libs/view-models';
import { selRouteName } from '#reducers/app';
import { serCreatePatient } from '#reducers/patient';
import { endCharacter, redSearchSaveUi, STATUS_PROCESSED, sagaSearchEmit, selSearchState } from '#reducers/search';
import { dialogActive } from '#services/dialogs';

const PATIENT = 'pacient';
const dispatch: ReturnType<typeof globalStore>['dispatch'] = (action) => globalStore().dispatch(action);
const rowId = (index: number) => `search-result-${index}`;

/** Finds patients by a few letters and a year of birth, and what the fields of forms and entries ask for. */
export function SearchBar() {
  const { query, isOpen, focusEditor, results, focusedIndex, error, status, token, resultsAll } = useSelector(selSearchState);
  const isHome = useSelector(selRouteName) === 'home';
  const [text, setText] = useState('');
  const input = useRef<HTMLInputElement>(null);
  /** Enter came before the answer to what is typed. */
  const wantsFirst = useRef(false);
  const isAnswered = status === STATUS_PROCESSED && (query === text || (query === endCharacter && !text));
  const items = results as unknown as readonly SearchItem[];
  const typed = text.replaceAll(endCharacter, ' ').trim();

  useEffect(() => setText(query === endCharacter ? '' : query), [query]);
  useEffect(() => {
    if (!focusEditor) return;
    input.current?.focus();
    if (focusEditor === 'sel') input.current?.select();
    dispatch(redSearchSaveUi({ focusEditor: false }));
  }, [focusEditor]);
  useEffect(() => {
    if (isHome && document.activeElement === document.body && !dialogActive()) input.current?.focus();
  }, [isHome]);
  useEffect(() => {
    setVmRef('searchBar', {
      viewModel: {
        get token() {
          return globalStore().getState().search.token;
        },
      },
    });
    // The window hears a key after everybody else: "alt+k, alt+h" is the history's.
    const onKey = (event: globalThis.KeyboardEvent) => {
      if (event.defaultPrevented || dialogActive()) return;
      // On the start page there is nothing else to type into.
      const isText = event.key.length === 1 && !event.ctrlKey && !event.altKey && !event.metaKey;
      if (isText && document.activeElement === document.body && selRouteName(globalStore().getState()) === 'home') input.current?.focus();
      if (!matchesKey(hotkeyMap.search, event)) return;
      event.preventDefault();
      input.current?.focus();
      input.current?.select();
    };
    window.addEventListener('keydown', onKey);
    return () => {
      window.removeEventListener('keydown', onKey);
      unsetVmRef('searchBar');
    };
  }, []);

  /** Whoever asked gets what was chosen, or null. */
  const close = (item: SearchItem | null = null) => {
    wantsFirst.current = false;
    setText('');
    dispatch(redSearchSaveUi({ isOpen: false, query: endCharacter, token: null, focusEditor: false }));
    if (token) eventAggregator.publish('search_result_selected', { token, item });
  };
  const choose = (item: SearchItem | undefined) => {
    if (!item || (!token && item.classId !== PATIENT)) return;
    close(item);
    if (!token) createCbGotoPatient(item.itemId)();
  };
  const create = () => {
    close();
    dispatch(serCreatePatient({ query: typed }));
  };
  useEffect(() => {
    if (!wantsFirst.current || !isAnswered) return;
    wantsFirst.current = false;
    choose(items[0]);
  });

  const search = (value: string) => {
    wantsFirst.current = false;
    setText(value);
    dispatch(sagaSearchEmit({ query: value, isOpen: true }));
  };
  const move = (by: number) =>
    dispatch(redSearchSaveUi({ focusedIndex: Math.min(Math.max(focusedIndex + by, 0), Math.max(items.length - 1, 0)) }));
  const canCreate = !token && typed !== '' && !typed.startsWith('@');

  const onKeyDown = (event: KeyboardEvent) => {
    const { nativeEvent } = event;
    const is = (
      name: 'sbMoveUp' | 'sbMoveDown' | 'sbMovePageUp' | 'sbMovePageDown' | 'sbSelectFocusedItem' | 'sbDeactivate' | 'sbCreateNew',
    ) => matchesKey(hotkeyMap[name], nativeEvent);
    const action = is('sbMoveUp')
      ? () => move(-1)
      : is('sbMoveDown')
        ? () => move(1)
        : is('sbMovePageUp')
          ? () => move(-10)
          : is('sbMovePageDown')
            ? () => move(10)
            : is('sbCreateNew') && canCreate
              ? create
              : is('sbDeactivate') && (isOpen || text)
                ? () => {
                    close();
                    if (!token) eventAggregator.publish('EVENT_SEARCH_BLUR', undefined);
                  }
                : is('sbSelectFocusedItem')
                  ? () => {
                      if (isAnswered) choose(items[focusedIndex]);
                      else wantsFirst.current = true;
                    }
                  : undefined;
    if (!action) return;
    event.preventDefault();
    event.stopPropagation();
    action();
  };

  const onBlur = ({ relatedTarget }: FocusEvent) => {
    if (!globalStore().getState().search.isOpen) return;
    const isByMouse = document.documentElement.matches(':active');
    // Workflows take the focus away when they begin: also from somebody who types while the program starts.
    if (isHome && !relatedTarget && !isByMouse) setTimeout(() => document.activeElement === document.body && input.current?.focus());
    else close();
  };

  useEffect(() => {
    document.getElementById(rowId(focusedIndex))?.scrollIntoView({ block: 'nearest' }); // newer browsers answer a promise
  }, [focusedIndex]);
  const isListed = isOpen && (typed !== '' || items.length > 0);
  return (
    <search className="search-bar">
      <span className="icon" aria-hidden="true">
        search
      </span>
      <input
        ref={input}
        type="text"
        role="combobox"
        aria-label="Vyhľadávanie"
        aria-expanded={isListed}
        aria-controls="search-results"
        aria-activedescendant={isListed && items.length > 0 ? rowId(focusedIndex) : undefined}
        placeholder={`Pacient: meno a rok narodenia (${hotkeyMap.search})`}
        autoComplete="off"
        spellCheck={false}
        value={text}
        onChange={({ currentTarget }) => search(currentTarget.value)}
        onKeyDown={onKeyDown}
        onBlur={onBlur}
      />
      {isListed && (
        // The field keeps the focus while the mouse chooses.
        <div className="search-results" onMouseDown={(event) => event.preventDefault()}>
          <div id="search-results" className="list" role="listbox" aria-label="Výsledky">
            {items.map((item, index) => (
              // biome-ignore lint/a11y/useKeyWithClickEvents: keys act in the field
              <div
                key={`${item.classId}/${item.itemId}`}
                id={rowId(index)}
                role="option"
                tabIndex={-1}
                aria-selected={index === focusedIndex}
                className={index === focusedIndex ? 'focused' : ''}
                onClick={() => choose(item)}
              >
                <SearchRow item={item} />
              </div>
            ))}
          </div>
          <p role="status">
            {error ||
              (isAnswered && typed && items.length === 0 && 'Nič sa nenašlo.') ||
              (isAnswered && !resultsAll && 'Zobrazené sú len prvé výsledky.')}
          </p>
          {canCreate && (
            <button type="button" tabIndex={-1} onClick={create}>
              <span className="icon" aria-hidden="true">
                person_add
              </span>
              <span>Nový pacient „{typed}“</span>
              <kbd>{hotkeyMap.sbCreateNew}</kbd>
            </button>
          )}
        </div>
      )}
    </search>
  );
}

function SearchRow({ item }: { readonly item: SearchItem }) {
  const { displayName, displayCode1, displayCode2, displaySubtitle, payloadSlim, classId } = item;
  const birthDate = classId === PATIENT && (payloadSlim?.props?.birthDate as string | undefined);
  return (
    <>
      <span className="name">{displayName ?? String(item.text ?? item.label ?? '')}</span>
      <span className="soft">{birthDate ? constructAgeString(birthDate) : displaySubtitle}</span>
      <span className="code">{[displayCode1, displayCode2].filter(Boolean).join(' ')}</span>
    </>
  );
}
