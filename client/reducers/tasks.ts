import { taskStatuses, taskStatusStates } from 'shared/cs/practice';
import type { JobStart, UiMessage } from 'shared/md';
import type { StoreState } from '#reducers/index';
import { redAddUiStatus, remoteEnd, remoteStart, remoteStatus } from '#reducers/messages';
import { action, reducer } from '#reducers/slice';

/** A job of the server: it runs, or it has failed. Finished jobs leave the list. */
export interface Job extends JobStart {
  readonly status: 'yellow' | 'red';
}

/** How an outside service does. */
export interface Indicator {
  /** A Material icon. */
  readonly icon: string;
  /** One of `taskStatusStates`. */
  readonly state: number;
  readonly title: string;
  readonly info: string;
  readonly action: unknown;
}

export interface TasksState {
  readonly expanded: boolean;
  /** In the order in which they began. */
  readonly items: readonly Job[];
  /** Reports about any other service are ignored. */
  readonly statuses: Readonly<Record<(typeof taskStatuses)[keyof typeof taskStatuses], Indicator>>;
  readonly filter: 'SHOW_ALL';
}

export const toggleTaskPane = action('TOGGLE_TASK_PANE');

const invisible = { state: taskStatusStates.invisible, title: '', info: '', action: false };
const initial: TasksState = {
  expanded: false,
  items: [],
  statuses: {
    [taskStatuses.veskExchange]: { ...invisible, icon: 'chat', title: 'Máte požiadavky od pacientov' },
    [taskStatuses.ezClient]: { ...invisible, icon: 'favorite_border' },
  },
  filter: 'SHOW_ALL',
};

export const tasks = reducer(initial, (on) => {
  on(toggleTaskPane, (state) => {
    state.expanded = !state.expanded;
  });
  on(remoteStart, (state, job) => {
    if (job.text) state.items = [...state.items.filter(({ id }) => id !== job.id), { ...job, status: 'yellow' }];
  });
  on(remoteEnd, (state, ended) => {
    if (!state.items.some(({ id }) => id === ended.id)) return;
    if ('error' in ended) for (const job of state.items) if (job.id === ended.id) job.status = 'red';
    if (!('error' in ended)) state.items = state.items.filter(({ id }) => id !== ended.id);
  });
  const report = ({ statuses }: { statuses: Record<string, Partial<Indicator>> }, { id, status }: UiMessage) => {
    const name =
      String(id ?? '')
        .split('|')
        .at(-1) ?? '';
    if (status && Object.hasOwn(statuses, name)) Object.assign(statuses[name] as object, status);
  };
  on(redAddUiStatus, report);
  on(remoteStatus, report);
});

export const selTaskSlice = (state: StoreState) => state.tasks;
export const selTasksExpanded = (state: StoreState) => state.tasks.expanded;
export const taskItemsSelector = (state: StoreState) => state.tasks.items;
export const selTaskStatuses = (state: StoreState) => state.tasks.statuses;
export const taskCountSelector = (state: StoreState) => state.tasks.items.length;
/** Red when a job failed, yellow while one runs. */
export function taskGlobalStatus({ tasks: { items } }: StoreState): 'green' | Job['status'] {
  if (items.some(({ status }) => status === 'red')) return 'red';
  return items.length > 0 ? 'yellow' : 'green';
}
