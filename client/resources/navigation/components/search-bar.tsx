import { type FocusEvent, type KeyboardEvent, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { useSelector } from 'react-redux';
import { parseSearchQuery } from 'shared/cleverData';
import { matchesKey } from 'shared/keys';
import hotkeyMap, { type BindingName } from '#configs/hotkeyMap';
import { defaultTags, offeredTags, searchHints, tagsRegister, validSourceTags } from '#configs/search-tags';
import { type AddableItem, lastKeyStroke, type ResultAction, searchBarConfig } from '#configs/searchBarConfig';
import { eventAggregator } from '#libs/page-events';
import { globalStore } from '#libs/store';
import { setVmRef, unsetVmRef } from '#libs/view-models';
import { selRouteName } from '#reducers/app';
import { redAddUiMessage } from '#reducers/messages';
import {
  endCharacter,
  redChangeViewMode,
  redSearchProcessed,
  redSearchSaveUi,
  type SearchItem,
  STATUS_PROCESSED,
  STATUS_RESPONDED,
  sagaSearchEmit,
  sameQuery,
  selSearchState,
} from '#reducers/search';
import { actionDropdown, actionDropdownActive, type DropdownItem } from '#resources/components/action-dropdown';
import { rowId, SearchResults } from '#resources/navigation/components/search-results.tsx';
import { dialogActive } from '#services/dialogs';

const PAGE = 10;
const NOTHING_FOUND = { id: 'search-empty', text: 'Nenašli sa žiadne výsledky.', autoremove: 3000 };

const dispatch: ReturnType<typeof globalStore>['dispatch'] = (action) => globalStore().dispatch(action);
const current = () => selSearchState(globalStore().getState());
const isHomePage = () => selRouteName(globalStore().getState()) === 'home';

// --- Hints ----------------------------------------------------------------------------------------------------------

/** What is being typed at the end of the query, for which a hint may stand. */
const fragmentOf = (query: string): string =>
  /\s$/.test(query) ? '' : (/@[a-z\d-]+$|(?:[a-z\d-]*=?"[a-z\d\s=-]*")$|[a-z\d=-]+$/i.exec(query)?.[0] ?? '');

/** The query with the chosen hint in place of what was being typed. */
function applySnippet(query: string, snippet: string): string {
  const fragment = fragmentOf(query);
  if (fragment) return query.slice(0, -fragment.length) + snippet;
  return query + (query.endsWith('@') ? snippet.slice(1) : snippet);
}

/** The tags for an empty field, else the hints of the typed tags. */
function hintsFor(query: string): readonly (readonly [snippet: string, label: string])[] {
  if (!query.trim() || query.endsWith('@')) {
    return offeredTags.map((tag) => [`@${tag}${endCharacter}`, `@${tag} <span class="help">${tagsRegister[tag]?.label}</span>`]);
  }
  const { tags } = parseSearchQuery(query, defaultTags, validSourceTags);
  return tags
    .flatMap((tag) => tagsRegister[tag]?.hints ?? [])
    .flatMap((name) => [...searchHints[name]])
    .map(([snippet, shown, parameter, help]) => [
      snippet,
      `${shown} <span class="param">${parameter}</span> <span class="help">${help}</span>`,
    ]);
}

// --- The view -------------------------------------------------------------------------------------------------------

/** One line that finds patients, medicines, templates, sections of the history and all else, and what can be done with them. */
export function SearchBar() {
  const state = useSelector(selSearchState);
  const { query, isOpen, focusEditor, results, focusedIndex, status, selectedIds } = state;
  const token = state.token || null;
  const isHome = useSelector(selRouteName) === 'home';
  const [text, setText] = useState('');
  const input = useRef<HTMLInputElement>(null);
  /** Enter came before the answer to what is typed. */
  const wantsFirst = useRef(false);
  /** The program gives the focus: that alone doesn't open the results. */
  const isByProgram = useRef(false);
  const isAnswered = status === STATUS_PROCESSED && sameQuery(query, text);
  const typed = text.replaceAll(endCharacter, ' ').trim();

  const focus = (selects = false) => {
    isByProgram.current = true;
    input.current?.focus();
    if (selects) input.current?.select();
    isByProgram.current = false;
  };
  const search = (value: string) => {
    wantsFirst.current = false;
    setText(value);
    // Opened now, not with the search: that waits for further letters, and may come when the results are closed again.
    if (!current().isOpen) dispatch(redSearchSaveUi({ isOpen: true }));
    dispatch(sagaSearchEmit({ query: value }));
  };
  const activate = () => {
    if (current().isOpen) return;
    dispatch(redSearchSaveUi({ isOpen: true, collapseState: false }));
    if (typed && current().results.length === 0) dispatch(sagaSearchEmit({ query: text, rerun: true }));
  };

  // Before the next key: a query that others set must not undo it.
  // biome-ignore lint/correctness/useExhaustiveDependencies: only a new query of others changes the text
  useLayoutEffect(() => {
    if (!sameQuery(query, text)) setText(query.trim() && query.trimEnd() + endCharacter);
  }, [query]);
  useEffect(() => {
    if (!focusEditor) return;
    focus(focusEditor === 'sel');
    dispatch(redSearchSaveUi({ focusEditor: false }));
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: only when the page is entered
  useEffect(() => {
    if (isHome && document.activeElement === document.body && !dialogActive()) focus();
  }, [isHome]);
  // Whoever closes it: what the next search finds is for nobody who asked before.
  useEffect(() => {
    if (!isOpen) dispatch(redSearchSaveUi({ context: null, contextParams: null, token: null, collapseState: false }));
  }, [isOpen]);

  const close = (members?: Parameters<typeof redSearchSaveUi>[0]) => {
    wantsFirst.current = false;
    dispatch(redSearchSaveUi({ isOpen: false, follow: false, ...members }));
  };
  /** The field's search has ended, also one that still waits for further letters. */
  const endFieldSearch = () => {
    close({ token: null });
    dispatch(sagaSearchEmit({ query: '' }));
  };
  /** Whoever asked gets what was chosen, or null. */
  const answerField = (item: SearchItem | null) => {
    endFieldSearch();
    eventAggregator.publish('search_result_selected', { token, item: item && (structuredCloneOf(item) as never) });
  };
  const giveUp = (returnsFocus: boolean) => {
    if (token) return answerField(null);
    close();
    if (!returnsFocus) return;
    if (!isHomePage()) input.current?.blur();
    eventAggregator.publish('EVENT_SEARCH_BLUR', undefined);
  };

  const run = (action: ResultAction, items: readonly SearchItem[], followParams = {}) => {
    const [first, ...others] = items;
    if (!first) return;
    try {
      const done = action.callback([first, ...others], { focusedIndex: current().focusedIndex, followParams, token });
      if (done instanceof Promise) done.catch((error) => console.error(`"${action.label}" failed`, error));
    } catch (error) {
      console.error(`"${action.label}" failed`, error);
    }
  };
  const choose = (item: SearchItem | undefined) => {
    if (!item || item.disabled) return;
    if (token) return answerField(item);
    const action = searchBarConfig.getDefaultActionFor(item, token);
    if (action) run(action, [item]);
  };

  // What waits for the answer: Enter that came too early, or what was to run on the only result.
  useEffect(() => {
    if (status === STATUS_RESPONDED) {
      const { follow, followParams } = state;
      dispatch(redSearchProcessed());
      if (selectedIds.length > 0) dispatch(redSearchSaveUi({ selectedIds: [] }));
      const [only, other] = results;
      if (!follow || token) return;
      if (!only) dispatch(redAddUiMessage(NOTHING_FOUND));
      const action = !other && searchBarConfig.getActionFor(only, token).find(({ id }) => id === follow);
      if (!action || !only) return;
      close(followParams.clearAfterDone ? { query: '' } : {});
      run(action, [only], followParams);
    } else if (wantsFirst.current && isAnswered) {
      wantsFirst.current = false;
      choose(results[0]);
    }
  });

  // --- Menus

  const openMenu = (anchor: Element | null, items: readonly DropdownItem[], search = false) =>
    actionDropdown.open(anchor, items, { search, onClose: () => setTimeout(() => current().isOpen && !dialogActive() && focus()) });
  const showActions = (index: number) => {
    const item = results[index];
    if (!item || !isAnswered) return;
    dispatch(redSearchSaveUi({ focusedIndex: index }));
    const rows: DropdownItem[] = searchBarConfig
      .getActionFor(item, token)
      .filter(({ invisible }) => !invisible)
      .map((action) => ({
        label: action.label,
        icon: action.icon,
        keyShortcut: action.key && lastKeyStroke(action.key),
        callback: () => run(action, [item]),
      }));
    if (token && !item.disabled) {
      rows.push({ label: 'vybrať', keyShortcut: hotkeyMap.sbSelectFocusedItem, callback: () => answerField(item) });
    }
    openMenu(document.getElementById(`${rowId(index)}-menu`), rows.length > 0 ? rows : [{ label: 'Akcie nie sú k dispozícii.' }]);
  };
  const showHints = () => {
    const fragment = fragmentOf(text);
    const rows = hintsFor(text).map(([snippet, label]) => ({
      label,
      html: true,
      callback: () => {
        search(applySnippet(text, snippet));
        setTimeout(focus);
      },
    }));
    if (rows.length === 0) return;
    openMenu(input.current, rows, true);
    if (fragment) actionDropdown.filterByString(fragment);
  };
  const addable = token ? [] : searchBarConfig.parseAddableActions(text);
  const create = (item: AddableItem) => {
    close();
    item.fnCreate(typed);
  };

  // --- Keys

  const items = results.filter(({ itemId }) => selectedIds.includes(itemId));
  const [firstSelected] = items;
  const bulk = firstSelected && items.every(({ classId }) => classId === firstSelected.classId);
  const bulkActions = bulk ? searchBarConfig.getBulkActionsFor(firstSelected.classId) : [];
  const runBulk = (action: (typeof bulkActions)[number]) => {
    const [first, ...others] = items;
    if (first) void action.run([first, ...others], { focusedIndex, token });
  };

  const goTo = (index: number) => dispatch(redSearchSaveUi({ focusedIndex: Math.max(0, Math.min(index, results.length - 1)) }));
  const step = (by: number) => goTo(results.length > 0 ? (focusedIndex + by + results.length) % results.length : 0);
  const select = (index: number) => {
    const item = results[index];
    if (!item || item.disabled) return;
    const others = selectedIds.filter((id) => id !== item.itemId);
    dispatch(redSearchSaveUi({ focusedIndex: index, selectedIds: others.length < selectedIds.length ? others : [...others, item.itemId] }));
  };
  const enter = () => {
    if (isAnswered) return choose(results[focusedIndex]);
    wantsFirst.current = true;
    // Nobody types on behind Enter: no need to wait for further letters.
    if (!sameQuery(query, text)) dispatch(sagaSearchEmit({ query: text, rerun: true }));
  };
  const changeViewMode = () => dispatch(redChangeViewMode(state.viewMode === 'normal' ? 'compact' : 'normal'));

  /** The first one that is pressed and applies takes the key. */
  const keys: readonly (readonly [BindingName, () => unknown, applies?: boolean])[] = [
    ['sbShowHints', showHints],
    ['sbChangeViewMode', changeViewMode],
    ...addable.flatMap((item) => (item.key ? [[item.key, () => create(item)] as const] : [])),
    ['sbDeactivate', () => giveUp(true)],
    ['sbMoveUp', () => step(-1)],
    ['sbMoveDown', () => step(1)],
    ['sbMovePageUp', () => goTo(focusedIndex - PAGE)],
    ['sbMovePageDown', () => goTo(focusedIndex + PAGE)],
    ['sbGotoFirst', () => goTo(0)],
    ['sbGotoLast', () => goTo(results.length - 1)],
    ['sbSelectItem', () => select(focusedIndex)],
    [
      'searchSectionHistory',
      () => eventAggregator.publish('editor_field_action', { executeOnOpenerField: true, data: { action: 'search_history' } }),
      Boolean(token),
    ],
    [
      'next',
      () => {
        endFieldSearch();
        eventAggregator.publish('editor_field_action', { executeOnOpenerField: true, data: { action: 'focus_next' } });
      },
      Boolean(token),
    ],
    ...bulkActions.map((action) => [action.key, () => runBulk(action)] as const),
    ['sbSelectClear', () => dispatch(redSearchSaveUi({ selectedIds: [] })), items.length > 0],
    ['sbShowAllActions', () => showActions(focusedIndex), items.length === 0],
    ['sbDefaultAction', enter, items.length === 0],
  ];

  const onKeyDown = (event: KeyboardEvent) => {
    const { nativeEvent } = event;
    if (actionDropdownActive()) return;
    if (!isOpen) {
      if (!matchesKey(hotkeyMap.sbMoveDown, nativeEvent) && !matchesKey(hotkeyMap.sbShowHints, nativeEvent)) return;
      activate();
    }
    let action = keys.find(([name, , applies]) => applies !== false && matchesKey(hotkeyMap[name] as string, nativeEvent))?.[1];
    const focused = results[focusedIndex];
    if (!action && focused && items.length === 0 && isAnswered) {
      const ofItem = searchBarConfig.getActionFor(focused, token).find(({ key }) => key && matchesKey(lastKeyStroke(key), nativeEvent));
      if (ofItem) action = () => run(ofItem, [focused]);
    }
    if (!action) return;
    event.preventDefault();
    event.stopPropagation();
    action();
  };

  const latest = useRef({ activate, typed });
  latest.current = { activate, typed };
  useEffect(() => {
    setVmRef('searchBar', {
      viewModel: {
        get token() {
          return current().token;
        },
      },
    });
    // The window hears a key after everybody else: "alt+k, alt+h" is the history's.
    const onKey = (event: globalThis.KeyboardEvent) => {
      if (event.defaultPrevented || dialogActive()) return;
      // On the start page there is nothing else to type into.
      const isText = event.key.length === 1 && !event.ctrlKey && !event.altKey && !event.metaKey;
      const isSearch = matchesKey(hotkeyMap.search, event);
      if (!isSearch && !(isText && document.activeElement === document.body && isHomePage())) return;
      if (isSearch) event.preventDefault();
      latest.current.activate();
      input.current?.focus();
      input.current?.select();
    };
    window.addEventListener('keydown', onKey);
    return () => {
      window.removeEventListener('keydown', onKey);
      unsetVmRef('searchBar');
    };
  }, []);

  const onBlur = ({ relatedTarget }: FocusEvent) => {
    if (!current().isOpen || actionDropdownActive()) return;
    const isByMouse = document.documentElement.matches(':active');
    // Workflows take the focus away when they begin: also from somebody who types while the program starts.
    if (isHome && !relatedTarget && !isByMouse) {
      setTimeout(() => document.activeElement === document.body && !dialogActive() && focus());
    } else giveUp(false);
  };

  const isListed = isOpen && (typed !== '' || results.length > 0);
  return (
    <search className="search-bar">
      <button type="button" className="icon" tabIndex={-1} title={`Nápoveda (${hotkeyMap.sbShowHints})`} onClick={showHints}>
        search
      </button>
      <input
        ref={input}
        type="text"
        role="combobox"
        aria-label="Vyhľadávanie"
        aria-expanded={isListed}
        aria-controls="search-results"
        aria-activedescendant={isListed && results.length > 0 ? rowId(focusedIndex) : undefined}
        placeholder={`Pacient: meno a rok narodenia (${hotkeyMap.search})`}
        autoComplete="off"
        spellCheck={false}
        value={text}
        onChange={({ currentTarget }) => search(currentTarget.value)}
        onFocus={() => isByProgram.current || activate()}
        onKeyDown={onKeyDown}
        onBlur={onBlur}
      />
      {isListed && (
        <SearchResults
          state={state}
          isAnswered={isAnswered}
          isFieldSearch={Boolean(token)}
          onFocusRow={goTo}
          onChoose={(index) => choose(results[index])}
          onSelect={select}
          onMenu={showActions}
          onChangeViewMode={changeViewMode}
          onLeave={() => {
            giveUp(false);
            input.current?.blur();
          }}
        >
          {bulkActions.map((action) => (
            <FooterButton key={action.label} icon={action.icon} label={action.label} binding={action.key} onClick={() => runBulk(action)} />
          ))}
          {items.length > 0 && (
            <FooterButton
              icon="phonelink_erase"
              label="zrušiť výber"
              binding="sbSelectClear"
              onClick={() => dispatch(redSearchSaveUi({ selectedIds: [] }))}
            />
          )}
          {addable.map((item) => (
            <FooterButton key={item.label} icon={item.icon} label={item.label} binding={item.key} onClick={() => create(item)} />
          ))}
        </SearchResults>
      )}
    </search>
  );
}

/** A field keeps its own copy. Of the item's operations only the one goes along that gives the entry it was found in. */
const structuredCloneOf = (item: SearchItem): unknown => ({
  ...JSON.parse(JSON.stringify(item)),
  ...(item.getDekurz !== undefined && { getDekurz: item.getDekurz }),
});

interface Footer {
  readonly icon: string;
  readonly label: string;
  readonly binding: BindingName | undefined;
  readonly onClick: () => void;
}

function FooterButton({ icon, label, binding, onClick }: Footer) {
  return (
    <button type="button" tabIndex={-1} onClick={onClick}>
      <span className="icon" aria-hidden="true">
        {icon}
      </span>
      <span>{label}</span>
      {binding && <kbd>{lastKeyStroke(binding)}</kbd>}
    </button>
  );
}
