import { eventAggregator } from '#libs/page-events';
import { isStillOpen } from '#libs/place';
import { dispatch, globalState, globalStore } from '#libs/store';
import { redPageSessionSetAction, selPageSession } from '#reducers/app';

/**
 * The entry's editor does what was asked for together with the patient, now or as soon as it comes. What it can't do now waits for the
 * next time that it is shown. Answers what ends it.
 */
export function followWaitingActions(): () => void {
  const store = globalStore();
  let seen: unknown;
  const run = () => {
    const { action } = selPageSession(globalState());
    if (action === seen) return;
    seen = action;
    if (!action) return;
    const done = () => void dispatch(redPageSessionSetAction(false));
    const { place, ...request } = action;
    if (isStillOpen(place)) eventAggregator.publish('editor_field_action', { ...request, taken: done });
    else done();
  };
  run();
  return store.subscribe(run);
}
