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

let stopWaiting: (() => void) | undefined;

/**
 * Doctors write on while the patient whom they chose is still being opened. Their keys wait for the caret in that patient's
 * entry, and for no other place: in between they would land in the search bar, and Enter would open somebody else.
 */
export function keepTypingFor(patientId: string): void {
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
    press.preventDefault();
    press.stopImmediatePropagation();
    // The key that chose the patient may still be held.
    if (!press.repeat || keys.length > 0) keys.push(press);
  };
  window.addEventListener('keydown', onKey, { capture: true, signal });
  window.addEventListener('pointerdown', stop, { capture: true, signal });

  // The models come with the entry library, which the first page doesn't wait for.
  let models: typeof import('#resources/models/live') | undefined;
  import('#resources/models/live').then((loaded) => {
    models = loaded;
  }, stop);

  const end = Date.now() + PATIENCE;
  let hasBegun = false;
  const look = () => {
    if (signal.aborted) return;
    if (dialogActive() || Date.now() > end) return stop();
    const { activeElement } = document;
    const areFree = models && !models.patientDataModel.isFrozen() && !models.sessionDataModel.isFrozen();
    const isOpen = areFree && selCurrentPatientId(globalState()) === patientId;
    if (isOpen && activeElement !== document.body && (hasBegun || !activeElement?.closest('.search-bar'))) {
      hasBegun ||= Boolean(activeElement?.closest('.session-view .dekurz'));
      const next = hasBegun && keys.shift();
      if (!next) return stop();
      typeAgain(next);
    }
    setTimeout(look);
  };
  setTimeout(look);
}
