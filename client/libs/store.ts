import type { Store } from '@reduxjs/toolkit';
import type { StoreState } from '#reducers/index';
import type { Action } from '#reducers/slice';

export type PageStore = Store<StoreState, Action>;

let store: PageStore | undefined;

/** Names the one store of this page, for everything that isn't a component or a workflow. */
export function provideStore(given: PageStore): void {
  store = given;
}

export function globalStore(): PageStore {
  if (!store) throw new Error('the store is not there yet');
  return store;
}

/** The state as it is now. Reducers get theirs as an argument. */
export const globalState = (): StoreState => globalStore().getState();

/** For callbacks and the like. Workflows put their actions. */
export const dispatch: PageStore['dispatch'] = (action) => globalStore().dispatch(action);
