import { LOST_CONNECTION } from '#libs/errors';
import { dispatch, globalState } from '#libs/store';
import { sagaRealtimeMessageSend, selIsPrimusConnected } from '#reducers/app';
import { redAddUiMessage } from '#reducers/messages';

/** Hands a request of the user to the server, if it can be reached now: nobody expects it to go out minutes later. */
export function sendToServer(msg: string, data: unknown): boolean {
  if (selIsPrimusConnected(globalState())) {
    dispatch(sagaRealtimeMessageSend({ msg, data }));
    return true;
  }
  dispatch(redAddUiMessage({ id: 'no-answer', text: LOST_CONNECTION, severity: 10, when: new Date(), autoremove: 10_000 }));
  return false;
}
