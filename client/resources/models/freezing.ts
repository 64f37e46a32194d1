import { type LiveModel, liveModels } from '#resources/models/live';
import type { Freeze } from '#resources/models/live-record';

/**
 * Freezes open records while a workflow works on them, or asks the user what is to become of them. They are free again when the last
 * such work has ended. Who may write into a frozen record:
 *
 * | who                                         | while it is frozen                                | afterwards                 |
 * | ------------------------------------------- | ------------------------------------------------- | -------------------------- |
 * | the user, in a form                         | writes                                            | it is a change to be saved |
 * | the user, in an editor                      | writes there only                                 | the model takes it up      |
 * | the server, a colleague by `takeTheirs`     | writes: the next save would be refused without it |                            |
 * | what a switch opens                         | comes in: the doctor may write while it goes on   |                            |
 * | the page itself, in the store               | waits there                                       | it comes in                |
 * | a device with results, a change of identity | is turned away                                    | the device comes again     |
 *
 * A new workflow writes a field of an open record as the user does, by `edit` of the live model. Sections it gives to an action such as
 * `serHrAppendSection`, which has its turn behind the switch. In the store alone it may change only what nobody is writing in: what
 * comes from there takes the place of what was typed.
 */
export function* whileFrozen<T>(
  reason: Freeze,
  work: () => Generator<unknown, T>,
  models: readonly LiveModel[] = liveModels,
): Generator<unknown, T> {
  for (const model of models) model.freeze(reason);
  try {
    return yield* work();
  } finally {
    for (const model of models) model.unfreeze(reason);
    // Only now: what one of them wakes up must not keep another frozen.
    for (const model of models) model.catchUp();
  }
}
