import type { Task } from 'redux-saga';
import { buffers } from 'redux-saga';
import type { ActionPattern } from 'redux-saga/effects';
import { actionChannel, call, cancel, delay, fork, take } from 'typed-redux-saga';
import type { Action, ActionCreator } from '#reducers/slice';

/** A type, a creator, a list of them, a test of the action, or "*" for every action. */
export type Pattern = string | ActionCreator<never> | ((action: Action) => boolean) | readonly (string | ActionCreator<never>)[];

export type Worker = (action: Action<never>) => Generator<unknown, unknown>;
export type SerialMap = Readonly<Record<string, Worker>>;

/** Milliseconds, or a function that decides them for each action from the gaps since the last run. */
export type Delay = number | ((action: Action, gaps: readonly number[]) => number);

const typeOf = (one: string | ActionCreator<never>) => (typeof one === 'string' ? one : one.type);

export function matcher(pattern: Pattern): (action: Action) => boolean {
  if (pattern === '*') return () => true;
  if (typeof pattern === 'function' && !('type' in pattern)) return pattern;
  const types = new Set((Array.isArray(pattern) ? pattern : [pattern]).map(typeOf));
  return ({ type }) => types.has(type);
}

const asPattern = (test: (action: Action) => boolean) => test as unknown as ActionPattern<Action>;
const taking = (pattern: Pattern) => take(asPattern(matcher(pattern)));

/**
 * The one queue in which patient switches, saves, navigation and quit run strictly one after another. It never drops an action
 * and never ends: what a worker lets escape is handed to `onFailure`, and the next action is taken.
 */
export function* takeSerialSagas(
  pattern: Pattern | undefined,
  worker: Worker,
  onFailure: (action: Action, error: unknown) => Generator<unknown, unknown>,
): Generator<unknown, never> {
  const serial = matcher(pattern ?? (({ type }: Action) => type.startsWith('SER_')));
  const queue = yield* actionChannel(asPattern(serial), buffers.expanding<Action>(20));
  while (true) {
    const action = yield* take(queue);
    try {
      yield* call(worker, action as Action<never>);
    } catch (error) {
      yield* onFailure(action, error);
    }
  }
}

/** The task that runs the serial queue over the workers of all workflow modules. */
export function composeSerial(maps: readonly SerialMap[], onFailure: (action: Action, error: unknown) => Generator<unknown, unknown>) {
  const workers = new Map(maps.flatMap((map) => Object.entries(map)));
  return () =>
    takeSerialSagas(
      ({ type }: Action) => workers.has(type),
      function* runSerial(action) {
        const worker = workers.get(action.type);
        if (!worker) throw new Error(`unknown worker for serial saga "${action.type}"`);
        yield* call(worker, action);
      },
      onFailure,
    );
}

/**
 * Runs the worker for the last matching action, once none has come for the delay. A further action cancels the wait, and also a
 * worker that has already started: it must bear being stopped wherever it waits.
 */
export function* debounceWorkerLeading<A extends unknown[]>(
  pattern: Pattern,
  worker: ((action: Action<never>, ...extra: A) => Generator<unknown, unknown>) | undefined,
  onCancel?: ((...extra: A) => void) | undefined,
  wait: Delay = 500,
  ...extra: A
): Generator<unknown, never> {
  let pending: Task | undefined;
  let arrivals: number[] = [];
  while (true) {
    const action = yield* taking(pattern);
    if (pending) {
      onCancel?.(...extra);
      yield* cancel(pending);
    }
    pending = yield* fork(function* delayed() {
      let time = wait;
      if (typeof time === 'function') {
        arrivals.push(Date.now());
        time = time(
          action,
          arrivals.slice(1).map((at, index) => at - (arrivals[index] ?? at)),
        );
      }
      if (time) yield* delay(time);
      if (!worker) return;
      arrivals = [];
      yield* call(worker, action as Action<never>, ...extra);
    });
  }
}

/** Runs the worker for a matching action at once; the next one is taken only when worker and delay have both ended. */
export function* debounceWorkerTrailing(pattern: Pattern, worker: Worker, wait: number | (() => number)): Generator<unknown, never> {
  while (true) {
    const action = yield* taking(pattern);
    const pause = yield* fork(function* pausing() {
      yield* delay(typeof wait === 'function' ? wait() : wait);
    });
    yield* call(worker, action as Action<never>);
    yield pause.toPromise();
  }
}

/** Runs the worker to its end for each action taken while idle; actions that come meanwhile are not seen. */
export function takeLeading<A extends unknown[]>(
  pattern: Pattern,
  worker: (...args: [...A, Action<never>]) => Generator<unknown, unknown>,
  ...extra: A
) {
  return fork(function* leading() {
    while (true) {
      const action = yield* taking(pattern);
      yield* call(worker, ...extra, action as Action<never>);
    }
  });
}
