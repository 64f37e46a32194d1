import { pressKind } from 'shared/keys';
import { dispatch } from '#libs/store';
import { redAddUiMessage } from '#reducers/messages';

// Keys that waited are typed as if they were pressed now: the page hears of them, and what the browser does by itself is done here.

const FOCUSABLE = 'a[href], button, input, select, textarea, [contenteditable="true"], [tabindex]';

const ownWork: Readonly<Record<string, string>> = { Enter: 'insertLineBreak', Backspace: 'delete', Delete: 'forwardDelete' };
const ownCommands: Readonly<Record<string, string>> = { a: 'selectAll', c: 'copy', x: 'cut', y: 'redo', z: 'undo' };
const moves: Readonly<Record<string, readonly [direction: string, by: string, withCtrl: string]>> = {
  Home: ['backward', 'lineboundary', 'documentboundary'],
  End: ['forward', 'lineboundary', 'documentboundary'],
  ArrowLeft: ['backward', 'character', 'word'],
  ArrowRight: ['forward', 'character', 'word'],
};

function toNextField({ shiftKey }: KeyboardEvent): void {
  const fields = [...document.querySelectorAll<HTMLElement>(FOCUSABLE)].filter(
    (field) =>
      field === document.activeElement || (field.tabIndex >= 0 && !field.matches(':disabled, [inert] *') && field.checkVisibility()),
  );
  const next = fields.at((fields.indexOf(document.activeElement as HTMLElement) + (shiftKey ? -1 : 1)) % fields.length);
  next?.focus();
  if (next instanceof HTMLInputElement) next.select();
}

/** The browser may refuse it. He is told so, and what he has typed behind it is written all the same. */
async function paste(): Promise<void> {
  const text = await navigator.clipboard.readText().catch(() => undefined);
  if (text === undefined)
    dispatch(redAddUiMessage({ text: 'Obsah schránky sa nevložil, vložte ho znova.', severity: 5, when: new Date() }));
  else document.execCommand('insertText', false, text);
}

/** What the browser does goes to the selection, which may still be in the text that was left. */
const takesText = () => {
  const place = document.activeElement as HTMLElement | null;
  return Boolean(place?.isContentEditable || place?.matches('input, textarea'));
};

/** Answers whether anybody has taken it. */
export async function typeAgain(press: KeyboardEvent): Promise<boolean> {
  const { key, code, keyCode, shiftKey, ctrlKey, altKey, metaKey } = press;
  const kind = pressKind(press);
  const isText = kind === 'text';
  const modifierAltGraph = kind === 'command' && press.getModifierState('AltGraph'); // so Windows reports Ctrl+Alt
  const held = { shiftKey, ctrlKey, altKey, metaKey, modifierAltGraph };
  const init = { key, code, keyCode, ...held, bubbles: true, cancelable: true, composed: true };
  const tell = (type: string) => document.activeElement?.dispatchEvent(new KeyboardEvent(type, init));
  let isTaken = true;
  if (tell('keydown') && (!(isText || key === 'Enter') || tell('keypress'))) {
    const move = moves[key];
    const command = ctrlKey ? ownCommands[key] : ownWork[key];
    if (key === 'Tab') toNextField(press);
    else if (!takesText()) isTaken = !isText && key !== 'Backspace';
    else if (isText) isTaken = document.execCommand('insertText', false, key);
    else if (ctrlKey && key === 'v') await paste();
    else if (command) isTaken = document.execCommand(command);
    else if (move) getSelection()?.modify(shiftKey ? 'extend' : 'move', move[0], ctrlKey ? move[2] : move[1]);
  }
  tell('keyup');
  return isTaken;
}
