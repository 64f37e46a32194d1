import type { StoreState } from '#reducers/index';
import { action, reducer } from '#reducers/slice';

/** A record changed here and not yet accepted by the server. */
export interface StoreChange {
  readonly stored: number;
  readonly changed: number;
}

/** Pending changes by reference key. */
export type StoreChangesState = Readonly<Record<string, StoreChange>>;

export const redStoreChangeSave = action<{ readonly id: string; readonly dbgRef?: unknown }>('RED_STORE_CHANGE_SAVE');
export const redStoreChangeProcessed = action<{ readonly id: string; readonly changed: number }>('RED_STORE_CHANGE_PROCESSED');
export const redStoreDismissChange = action<{ readonly id?: string } | undefined>('RED_STORE_DISMISS_CHANGE');
export const sagaStoreForceProcessing = action('SAGA_STORE_FORCE_PROCESSING');
export const serStoreProcessChanges = action<{ readonly ref?: unknown } | undefined>('SER_STORE_PROCESS_CHANGES');
export const serDisposePatientNow = action<
  | {
      readonly _from?: string;
      readonly forceNavigate?: boolean;
      readonly ignoreError?: boolean;
      readonly dismissChange?: { readonly id?: string };
    }
  | undefined
>('SER_DISPOSE_PATIENT_NOW');

let lastChange = 0;

/** Strictly rising, so that two changes within one millisecond are two changes. */
const changeTime = () => {
  lastChange = Math.max(Date.now(), lastChange + 1);
  return lastChange;
};

export const reduxStoreChanges = reducer<StoreChangesState>({}, (on) => {
  on(redStoreChangeSave, (changes, { id }) => {
    changes[id] = { stored: -1, changed: changeTime() };
  });
  // A record that changed again while it was being sent stays pending.
  on(redStoreChangeProcessed, (changes, { id, changed }) => {
    if (changes[id]?.changed === changed) delete changes[id];
  });
  on(redStoreDismissChange, (changes, payload) => {
    if (payload?.id) delete changes[payload.id];
  });
});

export const selReduxStoreChanges = (state: StoreState): StoreChangesState => state.reduxStoreChanges;
