import { type Draft, produce, setAutoFreeze } from 'immer';
import type { PushMessages } from 'shared/md';
import type { StoreState } from '#reducers/index';

// Freezing would walk through every loaded record; the types already keep readers from writing.
setAutoFreeze(false);

/** Whose record is open, and what of it. What isn't named may be anything. */
export interface Place {
  readonly patientId: string | null;
  readonly sessionId?: string | null;
  readonly reportingId?: string | null;
}

export interface Action<P = unknown> {
  readonly type: string;
  readonly payload: P;
  /** What the user had before him when he asked for it: it is done there or not at all. */
  readonly place?: Place;
  /** When he asked for what leads him elsewhere. */
  readonly askedAt?: number;
}

export interface ActionCreator<P> {
  (...payload: undefined extends P ? [payload?: P] : [payload: P]): Action<P>;
  readonly type: string;
  match(action: { readonly type: string }): action is Action<P>;
}

/**
 * Makes the creator of one type of action: `action<{ id: string }>('RED_…')`. Workflows take it in place of the type, which is
 * its text form.
 */
export function action<P = undefined>(type: string): ActionCreator<P> {
  const create = (payload?: P) => ({ type, payload });
  const match = (candidate: { readonly type: string }) => candidate.type === type;
  return Object.assign(create, { type, match, toString: () => type }) as unknown as ActionCreator<P>;
}

/** Makes the creator of the action that a pushed message becomes: `remote('MESSAGE')`. */
export const remote = <K extends keyof PushMessages>(type: K): ActionCreator<PushMessages[K]> => action(`REMOTE_${type}`);

export type SliceReducer<S> = (state: S | undefined, action: Action, root: StoreState) => S;

type Handlers = ReadonlyMap<string, (state: never, payload: never, root: StoreState) => unknown>;

function collect(handlers: (on: (creator: ActionCreator<never> | string, handler: never) => void) => void): Handlers {
  const byType = new Map();
  handlers((creator, handler) => {
    const type = typeof creator === 'string' ? creator : creator.type;
    if (byType.has(type)) throw new Error(`two handlers for ${type}`);
    byType.set(type, handler);
  });
  return byType;
}

type DraftHandler<S, P> = (state: Draft<S>, payload: Draft<P>, root: StoreState) => unknown;

/**
 * Builds a slice's reducer. A handler changes the draft it is given or answers a new state; what it leaves alone stays the
 * same value, so views that compare by identity notice changes only. The payload may be stored in the draft, but not changed.
 * `root` is the whole state before the action.
 */
export function reducer<S>(
  initial: S,
  handlers: (on: <P>(creator: ActionCreator<P>, handler: DraftHandler<S, P>) => void) => void,
): SliceReducer<S> {
  const byType = collect(handlers as never);
  return (state = initial, { type, payload }, root) => {
    const handler = byType.get(type);
    return handler ? (produce(state, (draft) => handler(draft as never, payload as never, root) as never) as S) : state;
  };
}

/**
 * The same for a slice that holds thousands of records, where drafts would cost more than the change: a handler answers the
 * new state, or the given one when nothing changed.
 */
export function plainReducer<S>(
  initial: S,
  handlers: (on: <P>(creator: ActionCreator<P>, handler: (state: S, payload: P, root: StoreState) => S) => void) => void,
): SliceReducer<S> {
  const byType = collect(handlers as never);
  return (state = initial, { type, payload }, root) => {
    const handler = byType.get(type);
    return handler ? (handler(state as never, payload as never, root) as S) : state;
  };
}

/** What selectors answer for a missing list or record: always the same value, so that views see no change. */
export const noItems: readonly never[] = [];
export const noMembers: Readonly<Record<string, never>> = {};

/** Whether no branch changed, so that the root state can stay the same value too. */
export const isSameState = <S extends object>(one: S, other: S): boolean =>
  (Object.keys(other) as (keyof S)[]).every((key) => Object.is(one[key], other[key]));
