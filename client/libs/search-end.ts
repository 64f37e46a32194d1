import type { SearchItem } from 'shared/search-result';
import { eventAggregator } from '#libs/page-events';
import { dispatch, globalState } from '#libs/store';
import { blurActiveElement } from '#libs/view-models';
import { selRouteName } from '#reducers/app';
import type { StoreState } from '#reducers/index';
import { FOCUS_SELECT, redSearchSaveUi, type SearchState, sagaSearchEmit, selSearchState } from '#reducers/search';

/** How a search ends: with a choice for the field that asked, or given up. */

/** Where all that is typed is a search, unless something on the page has the focus: there is nothing else to write. */
export const isHomePage = (state: StoreState): boolean => ['home', 'stack'].includes(selRouteName(state) ?? '');

export const currentSearch = (): SearchState => selSearchState(globalState());

let isUsed = false;
/** The user looks for something, or has turned to something else. */
export const noteUse = (isNow: boolean): void => {
  isUsed = isNow;
};
/** Whether he is looking for something now: what ends meanwhile, such as the closing of an entry, doesn't take it away from him. */
export const isInUse = (): boolean => isUsed && currentSearch().isOpen;

/** What the search was to run runs no more. */
export const closeSearch = (members?: Parameters<typeof redSearchSaveUi>[0]): void =>
  void dispatch(redSearchSaveUi({ isOpen: false, follow: false, collapseState: false, ...members }));

/** The field's search has ended, also one that still waits for further letters. */
function endFieldSearch(): void {
  closeSearch({ token: null });
  dispatch(sagaSearchEmit({ query: '' }));
}

/** A field keeps its own copy. Of the item's operations only the one goes along that gives the entry it was found in. */
const copyOf = (item: SearchItem): SearchItem => ({
  ...JSON.parse(JSON.stringify(item)),
  ...(item.getDekurz !== undefined && { getDekurz: item.getDekurz }),
});

/** Whoever asked gets what was chosen, or null. */
export function answerField(item: SearchItem | null): void {
  const { token } = currentSearch();
  endFieldSearch();
  eventAggregator.publish('search_result_selected', { token, item: item && copyOf(item) });
}

/** The user looks for something else: a field that asked stays as it is, and the search begins anew. */
export function forgetField(): void {
  if (!currentSearch().token) return;
  closeSearch({ isOpen: true, token: null, query: '', context: null, contextParams: null });
  dispatch(sagaSearchEmit({ query: '' }));
}

/** The user goes on in the field after the one that asked, which stays as it is. */
export function leaveField(): void {
  endFieldSearch();
  eventAggregator.publish('editor_field_action', { executeOnOpenerField: true, data: { action: 'focus_next' } });
}

/** Without a choice. With `returnsFocus` the place that had the focus before gets it back. */
export function giveUp(returnsFocus: boolean): void {
  if (currentSearch().token) {
    answerField(null);
    return;
  }
  closeSearch();
  // Who has read the help looks for a patient next.
  if (currentSearch().query.trim().startsWith('@?')) dispatch(sagaSearchEmit({ query: '' }));
  if (!returnsFocus) return;
  // On the start page there is no other place to type: there the next text takes the place of this one.
  if (isHomePage(globalState())) dispatch(redSearchSaveUi({ focusEditor: FOCUS_SELECT }));
  else blurActiveElement();
  eventAggregator.publish('EVENT_SEARCH_BLUR', undefined);
}
