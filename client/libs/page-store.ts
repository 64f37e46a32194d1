import { applyMiddleware, legacy_createStore as createStore, type Middleware } from '@reduxjs/toolkit';
import createSagaMiddleware, { type Saga, type Task } from 'redux-saga';
import storeConfig from '#configs/storeConfig';
import { type PageStore, provideStore } from '#libs/store';
import rootReducer, { type StoreState } from '#reducers/index';
import { completeMessage } from '#reducers/messages';
import type { Action } from '#reducers/slice';

/** Completes an action before reducers and workflows see it. */
export type Completion = (action: Action, state: StoreState) => Action;

const completing =
  (completions: readonly Completion[]): Middleware<object, StoreState> =>
  ({ getState }) =>
  (next) =>
  (dispatched) =>
    next(completions.reduce((action, complete) => complete(action, getState()), dispatched as Action));

/** Makes the store of this page. Its workflows start with `run`, once the application is shown. */
export function createPageStore(completions: readonly Completion[] = [completeMessage]) {
  const sagas = createSagaMiddleware();
  const reduce = (state = storeConfig.initState, action: Action) => rootReducer(state, action);
  const store: PageStore = createStore(reduce, applyMiddleware(completing(completions), sagas));
  provideStore(store);
  return { store, run: (root: Saga): Task => sagas.run(root) };
}
