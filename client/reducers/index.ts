import type { StaticData } from '#configs/static-data';
import { type AppState, app } from '#reducers/app';
import { type AppointmentsState, appointments } from '#reducers/appointments';
import { type CurrentUserState, currentUser } from '#reducers/current-user';
import { type DetailState, detail } from '#reducers/detail';
import { type MessagesState, messages } from '#reducers/messages';
import { type MonthState, month } from '#reducers/month';
import { patient } from '#reducers/patient/reducer';
import type { PatientState } from '#reducers/patient/state';
import { type SearchState, search } from '#reducers/search';
import { type Action, isSameState, type SliceReducer } from '#reducers/slice';
import { type StackState, stack } from '#reducers/stack';
import { reduxStoreChanges, type StoreChangesState } from '#reducers/store-changes';
import { type TasksState, tasks } from '#reducers/tasks';
import { type ToolboxState, toolbox } from '#reducers/toolbox';

/** The whole state of the UI page: plain readonly data, changed by actions only. */
export interface StoreState {
  readonly app: AppState;
  readonly currentUser: CurrentUserState;
  readonly tasks: TasksState;
  readonly messages: MessagesState;
  readonly search: SearchState;
  readonly detail: DetailState;
  readonly patient: PatientState;
  readonly stack: StackState;
  readonly appointments: AppointmentsState;
  readonly toolbox: ToolboxState;
  readonly month: MonthState;
  readonly reduxStoreChanges: StoreChangesState;
  /** Fixed lists, which no action changes. */
  readonly data: StaticData;
}

type SliceName = Exclude<keyof StoreState, 'data'>;

const slices: { readonly [K in SliceName]: SliceReducer<StoreState[K]> } = {
  app,
  currentUser,
  tasks,
  messages,
  search,
  detail,
  patient,
  stack,
  appointments,
  toolbox,
  month,
  reduxStoreChanges,
};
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
