import { freezeAllModels, unfreezeAllModels } from '#resources/models/live';

/** Freezes what is open while a workflow works on it. */
export function* whileFrozen<T>(reason: string, work: () => Generator<unknown, T>): Generator<unknown, T> {
  freezeAllModels(reason);
  try {
    return yield* work();
  } finally {
    unfreezeAllModels();
  }
}
