import { globalState } from '#libs/store';
import { selCurrentPatientId } from '#reducers/patient';
import { dialogActive } from '#services/dialogs';

/** A patient who isn't there by then is not coming. */
const PATIENCE = 10_000;

/** What the browser does itself with a key that was really pressed. */
const ownWork: Readonly<Record<string, string>> = { Enter: 'insertLineBreak', Backspace: 'delete' };

function typeAgain({ key, code, keyCode, shiftKey }: KeyboardEvent): void {
  const tell = (type: string) =>
    document.activeElement?.dispatchEvent(
      new KeyboardEvent(type, { key, code, keyCode, shiftKey, bubbles: true, cancelable: true, composed: true }),
    );
  const isText = key.length === 1;
  if (tell('keydown') && (!(isText || key === 'Enter') || tell('keypress'))) {
    if (isText) document.execCommand('insertText', false, key);
    else if (ownWork[key]) document.execCommand(ownWork[key]);
  }
  tell('keyup');
}

/** Where the keys that wait belong: nowhere yet, to the place that has the focus now, or nowhere any more. */
type Turn = 'wait' | 'type' | 'drop';

let stopWaiting: (() => void) | undefined;

/** Holds what is typed until its place has the focus, and types it there. */
function keepTyping(turnOf: (active: Element | null) => Turn): void {
  stopWaiting?.();
  const keys: KeyboardEvent[] = [];
  const waiting = new AbortController();
  const { signal } = waiting;
  const stop = () => waiting.abort();
  stopWaiting = stop;

  const onKey = (press: KeyboardEvent) => {
    if (!press.isTrusted || ['Shift', 'CapsLock', 'AltGraph'].includes(press.key)) return;
    const isAltGr = press.getModifierState('AltGraph');
    if (press.key === 'Escape' || dialogActive() || (!isAltGr && (press.ctrlKey || press.altKey || press.metaKey))) return stop();
    const turn = turnOf(document.activeElement);
    if (turn === 'drop' || (turn === 'type' && keys.length === 0)) return stop();
    press.preventDefault();
    press.stopImmediatePropagation();
    // The key that began the waiting may still be held.
    if (!press.repeat || keys.length > 0) keys.push(press);
  };
  window.addEventListener('keydown', onKey, { capture: true, signal });
  window.addEventListener('pointerdown', stop, { capture: true, signal });

  const end = Date.now() + PATIENCE;
  const look = () => {
    if (signal.aborted) return;
    const turn = dialogActive() || Date.now() > end ? 'drop' : turnOf(document.activeElement);
    const next = turn === 'type' ? keys.shift() : undefined;
    if (next) typeAgain(next);
    else if (turn !== 'wait') return stop();
    setTimeout(look);
  };
  setTimeout(look);
}

const inEntry = (active: Element | null): boolean => Boolean(active?.closest('.session-view .dekurz'));

/**
 * Doctors write on while the patient whom they chose is still being opened. Their keys wait for the caret in that patient's
 * entry, and for no other place: in between they would land in the search bar, and Enter would open somebody else.
 */
export function keepTypingFor(patientId: string): void {
  // The models come with the entry library, which the first page doesn't wait for.
  let models: typeof import('#resources/models/live') | undefined;
  import('#resources/models/live').then(
    (loaded) => {
      models = loaded;
    },
    () => stopWaiting?.(),
  );
  let hasBegun = false;
  keepTyping((active) => {
    const areFree = models && !models.patientDataModel.isFrozen() && !models.sessionDataModel.isFrozen();
    const isOpen = areFree && selCurrentPatientId(globalState()) === patientId;
    if (!isOpen || active === document.body || (!hasBegun && active?.closest('.search-bar'))) return 'wait';
    hasBegun ||= inEntry(active);
    return hasBegun ? 'type' : 'drop';
  });
}

/**
 * Enter has chosen in a search that a field of the entry asked for, and its answer is still to come. What is typed meanwhile
 * belongs to the field after it, never to the searched text. When nothing is found it belongs nowhere.
 */
export function keepTypingForNextField(isWaiting: () => boolean): void {
  let hasBegun = false;
  keepTyping((active) => {
    // From there the keys may lead on, into a list or another search.
    hasBegun ||= inEntry(active);
    if (active === document.body) return 'wait';
    if (hasBegun) return 'type';
    return isWaiting() ? 'wait' : 'drop';
  });
}
