import type { StaticData } from '#configs/static-data';
import { type AppState, app } from '#reducers/app';
import { type CurrentUserState, currentUser } from '#reducers/current-user';
import { type MessagesState, messages } from '#reducers/messages';
import { patient } from '#reducers/patient/reducer';
import type { PatientState } from '#reducers/patient/state';
import { type Action, isSameState, type SliceReducer } from '#reducers/slice';
import { reduxStoreChanges, type StoreChangesState } from '#reducers/store-changes';

/** The whole state of the UI page: plain readonly data, changed by actions only. */
export interface StoreState {
  readonly app: AppState;
  readonly currentUser: CurrentUserState;
  readonly messages: MessagesState;
  readonly patient: PatientState;
  readonly reduxStoreChanges: StoreChangesState;
  /** Fixed lists, which no action changes. */
  readonly data: StaticData;
}

type SliceName = Exclude<keyof StoreState, 'data'>;

const slices: { readonly [K in SliceName]: SliceReducer<StoreState[K]> } = { app, currentUser, messages, patient, reduxStoreChanges };
const sliceNames = Object.keys(slices) as SliceName[];

/** Every slice sees its own branch and, for reading, the whole state as it was before the action. */
export default function rootReducer(state: StoreState, action: Action): StoreState {
  const next: { -readonly [K in keyof StoreState]: StoreState[K] } = { ...state };
  const reduce = <K extends SliceName>(name: K) => {
    next[name] = slices[name](state[name], action, state);
  };
  for (const name of sliceNames) reduce(name);
  return isSameState(state, next) ? state : next;
}
