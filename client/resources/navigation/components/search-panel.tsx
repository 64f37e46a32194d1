import { type RefObject, useEffect, useLayoutEffect, useReducer, useRef } from 'react';
import { useSelector } from 'react-redux';
import { matchesKey, pressKind } from 'shared/keys';
import type { SearchItem } from 'shared/search-result';
import hotkeyMap, { type BindingName } from '#configs/hotkeyMap';
import { searchBarConfig } from '#configs/searchBarConfig';
import { eventAggregator } from '#libs/page-events';
import { answerField, currentSearch, giveUp, leaveField } from '#libs/search-end';
import { dispatch } from '#libs/store';
import { offersTickets, openTicket } from '#libs/support';
import { giveUpChoice, hasTypedAhead, isSearchKey, leadOn, leaveUnplaced, letChoose } from '#libs/type-ahead';
import { asRow, availableOf } from '#libs/user-action';
import { statusBarMessage } from '#reducers/app';
import { redAddUiMessage } from '#reducers/messages';
import {
  NONE,
  redChangeViewMode,
  redSearchSaveUi,
  redSearchSetSpeedDial,
  STATUS_PROCESSED,
  sagaEnrichSearchResults,
  sameQuery,
  selSearchState,
} from '#reducers/search';
import type { SpeedDialItem } from '#reducers/slice-reducers-helpers';
import {
  actionsFor,
  createFromKey,
  runAction,
  type SearchLine,
  showAllActions,
  showComment,
  showCreateOptions,
} from '#resources/navigation/components/search-menus';
import { rowId, SearchResults } from '#resources/navigation/components/search-results.tsx';
import { SpeedDialDropdown, speedDialActive } from '#resources/navigation/speed-dial-dropdown.tsx';

const PAGE = 10;
const NOTHING_FOUND = { id: 'search-empty', text: 'Nenašli sa žiadne výsledky.', autoremove: 3000 };
const NONE_CHOSEN = { ...NOTHING_FOUND, text: 'Upresnite čo hľadáte.' };
/** What is highlighted for a shorter time nobody has seen, and who writes on behind a key does so within it. */
const SEEN = 300;

/** What can be done with all selected results at once; nothing in common, and the speed dial stays as it was. */
function bulkItems(items: readonly SearchItem[]): readonly SpeedDialItem[] | undefined {
  const [first] = items;
  if (!first) return [];
  if (items.some(({ classId }) => classId !== first.classId)) return undefined;
  return [
    ...searchBarConfig.getBulkActionsFor(items, currentSearch()).map((action) => asRow(action, () => runAction(action, items))),
    {
      label: 'zrušiť výber',
      icon: 'phonelink_erase',
      keyShortcut: hotkeyMap.sbSelectClear,
      callback: () => dispatch(redSearchSaveUi({ selectedIds: [] })),
    },
  ];
}

/** Whether a letter is typed at the end of the text. More find nothing where fewer did, unless they name another source. */
function goesOn(press: KeyboardEvent): boolean {
  const selection = getSelection();
  if (pressKind(press) !== 'text' || press.key === '@' || !selection?.focusNode || !selection.isCollapsed) return false;
  const rest = document.createRange();
  rest.selectNodeContents(press.target as Element);
  rest.setStart(selection.focusNode, selection.focusOffset);
  return !rest.toString().trim();
}

interface SearchPanelProps {
  readonly line: SearchLine;
  readonly isListed: boolean;
  /** Gets the keys that are pressed in the search bar; answers whether it was one of its own. */
  readonly keys: RefObject<((event: KeyboardEvent) => boolean) | undefined>;
  /** The key for what is found that came before the answer to what is typed: mostly Enter. */
  readonly early: RefObject<KeyboardEvent | undefined>;
  readonly waitForAnswer: (press: KeyboardEvent) => void;
  /** Nothing is chosen by that Enter: what is typed behind it goes on in the line, or has no place. */
  readonly endWait: (goesOn: boolean) => void;
  readonly onLeave: () => void;
}

/** What was found, and all that can be done with it. */
export function SearchPanel({ line, isListed, keys, early, waitForAnswer, endWait, onLeave }: SearchPanelProps) {
  const state = useSelector(selSearchState);
  const { isOpen, results, focusedIndex, status, selectedIds, speedDial, collapseState, error, viewMode } = state;
  const token = state.token || null;
  const isAnswered = status === STATUS_PROCESSED && sameQuery(state.query, line.text);
  const looksForHelp = isAnswered && line.text.trim().startsWith('@?');
  const ask = () => openTicket({ subject: 'Hľadám pomoc', description: `Hľadal som "${line.text.trim()}" a očakával som, že nájdem:\n` });

  const actionOf = (item: SearchItem | undefined, press: KeyboardEvent) =>
    actionsFor(item).find(({ keyShortcut }) => keyShortcut && matchesKey(keyShortcut, press));
  const choose = (item: SearchItem | undefined, press?: KeyboardEvent) => {
    if (!item || item.disabled) return;
    leadOn();
    if (token) return answerField(item);
    if (press && press.key !== 'Enter') return actionOf(item, press)?.callback();
    const action = searchBarConfig.getDefaultActionFor(item, state);
    if (action) runAction(action, [item]);
  };
  /** The text for which Enter had nothing to choose: what is typed on was meant for the entry. */
  const refused = useRef<{ readonly text: string; readonly at: number }>(undefined);
  /** Who was told to be more precise, and has read that, goes on in the line. */
  const isRefused = () => refused.current?.text === line.text && (results.length === 0 || Date.now() - refused.current.at < SEEN);
  const refuse = () => {
    // Nobody has looked yet, for want of letters or of the server: the list says so, and typing on is what helps.
    if (error || state.sources.length === 0) return endWait(true);
    refused.current = { text: line.text, at: Date.now() };
    dispatch(redAddUiMessage(results.length > 0 ? NONE_CHOSEN : NOTHING_FOUND));
    endWait(false);
  };
  /** The result that was highlighted last for who asked, and since when. */
  const highlighted = useRef<{ readonly itemId: string; readonly token: unknown; readonly since: number }>(undefined);
  /** When the text became what it is: behind its last letter he has to look at the list again. */
  const typed = useRef({ text: line.text, at: 0 });
  /** The key for the first of several comes so soon behind the text that he can't have seen whom he has found. */
  const isHasty = () => !token && results.length > 1 && focusedIndex === 0 && Date.now() - typed.current.at < SEEN;
  /**
   * Enter came before anybody saw these results. An entry gets of them only what was surely meant, by what was highlighted, by its code or as
   * the only one: other drugs may bear the same name. So may other patients: whoever has begun to write has to see whose record it is, and
   * of those who are only put into the waiting room or the calendar nobody would see it.
   */
  const chooseUnseen = (press: KeyboardEvent) => {
    const [first, other] = focusedIndex === NONE ? [] : results;
    const code = line.text.trim().toLowerCase().split(/\s+/).at(-1);
    const meant = results.find(({ itemId }) => itemId === highlighted.current?.itemId);
    const isSure = !other || (token ? String(first?.displayCode1 ?? '').toLowerCase() === code : press.key === 'Enter' && !hasTypedAhead());
    const chosen = isSure ? first : token && meant;
    if (!first) return refuse();
    if (chosen) choose(chosen, press);
    if (currentSearch().isOpen) letChoose();
  };

  const [, reconsider] = useReducer((count: number) => count + 1, 0);
  // The key came too early, and has waited for this answer. Of several the first is opened only if he doesn't write on at once.
  useEffect(() => {
    const press = early.current;
    if (!press || !isOpen || !isAnswered) return;
    const left = press.timeStamp + SEEN - performance.now();
    if (!token && results.length > 1 && press.key === 'Enter' && !hasTypedAhead() && left > 0) {
      const timer = setTimeout(reconsider, left);
      return () => clearTimeout(timer);
    }
    early.current = undefined;
    chooseUnseen(press);
  });
  useEffect(() => {
    if (!error) return;
    dispatch(statusBarMessage({ message: { text: `${error} [vyhľadávanie]` } }));
    return () => void dispatch(statusBarMessage());
  }, [error]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: every new answer clears the selection
  useEffect(() => {
    const items = bulkItems(results.filter(({ itemId }) => selectedIds.includes(itemId)));
    if (items && (items.length > 0 || speedDial.items.length > 0)) dispatch(redSearchSetSpeedDial({ items }));
  }, [selectedIds]);

  const hasDial = speedDial.items.length > 0;
  // The speed dial may go while it has the focus.
  // biome-ignore lint/correctness/useExhaustiveDependencies: only when it goes
  useEffect(() => {
    if (!hasDial) return;
    return () => void (currentSearch().isOpen && document.activeElement === document.body && line.focus());
  }, [hasDial]);

  const goTo = (index: number) => dispatch(redSearchSaveUi({ focusedIndex: Math.max(0, Math.min(index, results.length - 1)) }));
  const step = (by: number) => {
    const from = focusedIndex === NONE && by < 0 ? 0 : focusedIndex;
    goTo(results.length > 0 ? (from + by + results.length) % results.length : 0);
  };
  const select = (index: number) => {
    const item = results[index];
    if (!item || item.disabled) return;
    const others = selectedIds.filter((id) => id !== item.itemId);
    dispatch(redSearchSaveUi({ focusedIndex: index, selectedIds: others.length < selectedIds.length ? others : [...others, item.itemId] }));
  };
  const showActions = (index: number) => {
    if (!results[index]) return;
    goTo(index);
    showAllActions(line, document.getElementById(`${rowId(index)}-menu`), results[index]);
  };
  const runOfRow = (index: number, advAct: string) => {
    goTo(index);
    actionsFor(results[index])
      .find((action) => action.advAct === advAct)
      ?.callback();
  };
  const changeViewMode = () => dispatch(redChangeViewMode(viewMode === 'normal' ? 'compact' : 'normal'));
  const enrich = () => dispatch(sagaEnrichSearchResults());

  // --- Keys

  const focused = results[focusedIndex];
  const enter = (press: KeyboardEvent) => {
    if (!isAnswered) {
      if (Date.now() - (highlighted.current?.since ?? 0) < SEEN) highlighted.current = undefined;
      waitForAnswer(press);
    } else if (token && !focused) refuse();
    else if (isHasty()) {
      waitForAnswer(press);
      reconsider();
    } else if (focused) choose(focused);
    else endWait(true);
  };
  const isSelecting = selectedIds.length > 0;
  const isEarly = () => (!isAnswered || isHasty()) && !isSelecting && !token && line.text.trim() !== '';
  /** The first one that is pressed and applies takes the key. */
  const bindings = (): readonly (readonly [BindingName, (event: KeyboardEvent) => unknown, applies?: boolean])[] => [
    ['sbChangeViewMode', changeViewMode],
    ['sbEnrichResults', enrich],
    ['sbCreateShowOptions', () => showCreateOptions(line)],
    ['sbCreateNew', (event) => createFromKey(event, line)],
    ['sbCreateNewAlt', (event) => createFromKey(event, line)],
    ['sbCreateNewAltAlt', (event) => createFromKey(event, line)],
    ['sbSelectFocusedItem', () => answerField(focused ?? null), Boolean(token && focused && !focused.disabled && isAnswered)],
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
    ['next', leaveField, Boolean(token)],
    ['sbShowAllActions', () => isAnswered && showActions(focusedIndex), !isSelecting],
    ['sbDefaultAction', enter, !isSelecting],
    ['sbAddToCakaren', enter, isEarly()],
    ['sbAddToCalendar', enter, isEarly()],
  ];
  const onKey = (event: KeyboardEvent): boolean => {
    if (speedDialActive('search')) return false;
    // Who has written on without a look at the list looks for the next one: he doesn't mean the history of the first one here.
    if (isSearchKey(event) && giveUpChoice()) return false;
    if (isRefused() && goesOn(event)) {
      leaveUnplaced(event);
      refuse();
      return true;
    }
    const isPressed = (keyShortcut: string | undefined) => Boolean(keyShortcut && matchesKey(keyShortcut, event));
    // What is offered for all selected ones has its key before the one that is highlighted.
    const item = isSelecting ? availableOf(speedDial.items).find(({ keyShortcut }) => isPressed(keyShortcut)) : undefined;
    const bound = !item && bindings().find(([name, , applies]) => applies !== false && isPressed(String(hotkeyMap[name])))?.[1];
    if (bound) {
      bound(event);
      return true;
    }
    const action = isSelecting || !isAnswered ? undefined : actionOf(focused, event);
    item?.callback(event);
    action?.callback();
    return Boolean(item ?? action);
  };
  useLayoutEffect(() => {
    keys.current = onKey;
    if (typed.current.text !== line.text) typed.current = { text: line.text, at: Date.now() };
    if (!isOpen || highlighted.current?.token !== token) highlighted.current = undefined;
    if (early.current) return;
    // Keys that waited are typed faster than anybody can look.
    if (hasTypedAhead()) highlighted.current = undefined;
    else if (isOpen && focused && focused.itemId !== highlighted.current?.itemId) {
      highlighted.current = { itemId: focused.itemId, token, since: Date.now() };
    }
  });

  if (!isListed) return null;
  return (
    <>
      <SearchResults
        state={state}
        isAnswered={isAnswered}
        isFieldSearch={Boolean(token)}
        onFocusRow={goTo}
        onChoose={(index) => choose(results[index])}
        onSelect={select}
        onMenu={showActions}
        onAction={runOfRow}
        onComment={(index, icon) => results[index] && showComment(line, icon, results[index])}
        onChangeViewMode={changeViewMode}
        onCollapse={() => dispatch(redSearchSaveUi({ collapseState: !collapseState }))}
        onEnrich={enrich}
        onLeave={onLeave}
        {...(looksForHelp && offersTickets() && { onAsk: ask })}
      />
      {!collapseState && <SpeedDialDropdown storeKey="search" large />}
    </>
  );
}
