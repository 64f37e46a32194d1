import { whileFrozen } from '../resources/models/freezing.ts';

/** Freezes the open records as a workflow does, until the answer is called. */
export function freeze(reason: Parameters<typeof whileFrozen>[0]): () => void {
  const frozen = whileFrozen(reason, function* () {
    yield null;
  });
  frozen.next();
  return () => void frozen.next();
}
