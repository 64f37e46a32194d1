import { escapeHtml } from 'shared/escape-html';
import { createCbGotoPatient } from '#libs/callback-repo';
import { dispatch, globalState } from '#libs/store';
import { keepTyping, keepTypingFor } from '#libs/type-ahead';
import { redAddUiMessage } from '#reducers/messages';
import { endCharacter, sagaSearchEmit, selSearchState } from '#reducers/search';
import type { StackItem } from '#reducers/stack';

const REASON = 30_000;

/** What was noted of a patient in the waiting room stands among his messages for a while. He has to be open: others' aren't shown. */
export function tellReason(patient: string, reason: string): void {
  if (reason) dispatch(redAddUiMessage({ text: `správa z čakárne: ${escapeHtml(reason)}`, patient, autoremove: REASON }));
}

/** Opens a patient of the waiting room and tells for what he came. */
export function openFromStack({ patientId, code, reason = '' }: StackItem): void {
  if (!code) {
    const end = keepTypingFor(patientId);
    const cbDone = (error: unknown) => {
      end(error);
      if (!error) tellReason(patientId, reason);
    };
    createCbGotoPatient(patientId, null, null, { cbDone })();
    return;
  }
  const query = `@pacient kod="${code}"${endCharacter}`;
  dispatch(
    sagaSearchEmit({ query, isOpen: true, follow: 'initCurrentPatient', followParams: { reasonComment: reason, clearAfterDone: true } }),
  );
  // What is typed meanwhile is for his entry: once he is found, it waits for that.
  let hasBegun = false;
  keepTyping(() => {
    const { follow, isOpen, results } = selSearchState(globalState());
    const isUnderWay = Boolean(follow) || (isOpen && results.length === 1);
    if (hasBegun && !isUnderWay) return 'drop';
    hasBegun ||= isUnderWay;
    return 'wait';
  });
}
