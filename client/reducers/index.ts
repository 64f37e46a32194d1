import { type Action, isSameState } from '#reducers/slice';
import { reduxStoreChanges, type StoreChangesState } from '#reducers/store-changes';

/** The whole state of the UI page: plain readonly data, changed by actions only. */
export interface StoreState {
  readonly reduxStoreChanges: StoreChangesState;
}

const slices = { reduxStoreChanges };

/** Every slice sees its own branch and, for reading, the whole state as it was before the action. */
export default function rootReducer(state: StoreState, action: Action): StoreState {
  const next = { ...state };
  for (const key of Object.keys(slices) as (keyof typeof slices)[]) next[key] = slices[key](state[key], action, state);
  return isSameState(state, next) ? state : next;
}
