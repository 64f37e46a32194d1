import { applyMiddleware, legacy_createStore as createStore, type Middleware } from '@reduxjs/toolkit';
import createSagaMiddleware, { type Saga, type Task } from 'redux-saga';
import storeConfig from '#configs/storeConfig';
import { completeButton } from '#libs/message-buttons';
import { type PageStore, provideStore } from '#libs/store';
import rootReducer, { type StoreState } from '#reducers/index';
import { completeMessage } from '#reducers/messages';
import type { Action } from '#reducers/slice';

/** Completes an action before reducers and workflows see it. */
type Completion = (action: Action, state: StoreState) => Action;
const completions = new Set<Completion>([completeMessage, completeButton]);

/** For what needs more than the store itself; the workflows bring it along. */
export const addCompletion = (complete: Completion): void => void completions.add(complete);

const completing: Middleware<object, StoreState> =
  ({ getState }) =>
  (next) =>
  (dispatched) =>
    next([...completions].reduce((action, complete) => complete(action, getState()), dispatched as Action));

/** Makes the store of this page. Its workflows start with `run`, once the application is shown. */
export function createPageStore() {
  const sagas = createSagaMiddleware();
  const reduce = (state = storeConfig.initState, action: Action) => rootReducer(state, action);
  const store: PageStore = createStore(reduce, applyMiddleware(completing, sagas));
  provideStore(store);
  return { store, run: (root: Saga): Task => sagas.run(root) };
}
