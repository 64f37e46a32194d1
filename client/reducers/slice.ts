import { type Draft, produce, setAutoFreeze } from 'immer';
import type { StoreState } from '#reducers/index';

// Freezing would walk through every loaded record; the types already keep readers from writing.
setAutoFreeze(false);

export interface Action<P = unknown> {
  readonly type: string;
  readonly payload: P;
}

export interface ActionCreator<P> {
  (...payload: undefined extends P ? [payload?: P] : [payload: P]): Action<P>;
  readonly type: string;
  match(action: { readonly type: string }): action is Action<P>;
}

/** Makes the creator of one type of action: `action<{ id: string }>('RED_…')`. */
export function action<P = undefined>(type: string): ActionCreator<P> {
  const create = (payload?: P) => ({ type, payload });
  const match = (candidate: { readonly type: string }) => candidate.type === type;
  return Object.assign(create, { type, match }) as unknown as ActionCreator<P>;
}

type Handler<S, P> = (state: Draft<S>, payload: P, root: StoreState) => unknown;
export type SliceReducer<S> = (state: S | undefined, action: Action, root: StoreState) => S;

/**
 * Builds a slice's reducer. A handler changes the draft it is given or answers a new state; what it leaves alone stays the
 * same value, so views that compare by identity notice changes only. `root` is the whole state before the action.
 */
export function reducer<S>(
  initial: S,
  handlers: (on: <P>(creator: ActionCreator<P> | string, handler: Handler<S, P>) => void) => void,
): SliceReducer<S> {
  const byType = new Map<string, Handler<S, never>>();
  handlers((creator, handler) => {
    const type = typeof creator === 'string' ? creator : creator.type;
    if (byType.has(type)) throw new Error(`two handlers for ${type}`);
    byType.set(type, handler as Handler<S, never>);
  });
  return (state = initial, { type, payload }, root) => {
    const handler = byType.get(type);
    return handler ? (produce(state, (draft: Draft<S>) => handler(draft, payload as never, root) as never) as S) : state;
  };
}

/** Whether no branch changed, so that the root state can stay the same value too. */
export const isSameState = <S extends object>(one: S, other: S): boolean =>
  (Object.keys(other) as (keyof S)[]).every((key) => Object.is(one[key], other[key]));
