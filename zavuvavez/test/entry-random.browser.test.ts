import { afterEach, expect, test } from 'vitest';
import { cdp, userEvent } from 'vitest/browser';
import { entryOf, TestEditor } from './entry-editor.ts';
import { makeSections } from './thin-catalogue.ts';

/** Whatever is pressed, in whatever order: labels and fields stay as the section types make them, and all can be undone. */

const KEYS = [
  ...['a', 'š', ' ', '{Backspace}', '{Delete}', '{Enter}', '{Tab}', '{Home}', '{End}', '{PageDown}', '{F1}', '{F12}', '{Escape}'],
  ...['{ArrowLeft}', '{ArrowRight}', '{ArrowUp}', '{ArrowDown}'],
  ...['Backspace', 'Delete', 'ArrowLeft', 'ArrowUp', 'ArrowDown', 'd', 'z', 'y'].map((key) => `{Control>}{${key}}{/Control}`),
  ...['Tab', 'Enter', 'Home', 'End', 'ArrowLeft', 'ArrowRight', 'ArrowUp', 'ArrowDown'].map((key) => `{Shift>}{${key}}{/Shift}`),
  ...['o', 'ArrowUp', 'ArrowDown'].map((key) => `{Alt>}{${key}}{/Alt}`),
  'accent',
  'click',
  'cut',
  'paste',
];

let editor: TestEditor;
afterEach(() => editor.remove());

const skeleton = (section: Element): string => {
  const copy = section.cloneNode(true) as Element;
  for (const part of copy.querySelectorAll('aside, .label-info')) part.remove();
  for (const field of copy.querySelectorAll('div[data-name]')) field.replaceWith(`[${field.getAttribute('data-name')}]`);
  return copy.textContent ?? '';
};
/** Sections that aren't as their types make them, and what stands between sections. */
const damaged = (): string[] => [
  ...[...editor.elEdit.childNodes].filter(({ nodeName }) => nodeName !== 'SECTION').map(({ textContent }) => `beside: ${textContent}`),
  ...editor.shown().flatMap((section) => {
    const whole = document.createElement('div');
    whole.innerHTML = editor.typeOf(section)?.clone().reset().toHtml() ?? '';
    return whole.firstElementChild && skeleton(whole.firstElementChild) !== skeleton(section) ? skeleton(section) : [];
  }),
];

test.each([1, 2, 3])(
  'random keys, %i',
  async (seed) => {
    let state = seed * 7919;
    const pick = <T>(list: readonly T[]): T => {
      state = (state * 1103515245 + 12345) % 2147483648;
      return list[Math.floor(state / 256) % list.length] as T;
    };
    editor = new TestEditor(makeSections());
    const unknown = { id: 9, order: 9, props: { type: 'odm' }, value: { x: { value: 'neznáme', props: {} } } };
    editor.load({
      ...entryOf(['s', { s: 'a<br>b' }], ['r', { id: 'c', qty: '2' }], ['vd', { poznamka: 'd' }], ['t', { t: 'e' }]),
      odm: [unknown],
    });
    editor.focus();
    const opened = editor.read().replace('|', '');
    const pressed: string[] = [];
    // The browser's own clipboard belongs to all tests that run now.
    const clipboardData = new DataTransfer();
    for (let step = 0; step < 60; step++) {
      const key = pick(KEYS);
      pressed.push(key);
      if (key === 'click') {
        const shown = [...editor.elEdit.querySelectorAll('section :is(div, label)')].filter((part) => part.checkVisibility());
        await userEvent.click(pick(shown));
      } else if (key === 'accent') {
        await cdp().send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Dead', code: 'Equal', windowsVirtualKeyCode: 229 });
        await cdp().send('Input.imeSetComposition', { text: '´', selectionStart: 1, selectionEnd: 1 });
        await cdp().send('Input.insertText', { text: 'é' });
      } else if (key === 'cut' || key === 'paste') {
        const place = document.activeElement ?? editor.elEdit;
        place.dispatchEvent(new ClipboardEvent(key, { clipboardData, bubbles: true, cancelable: true }));
      } else await userEvent.keyboard(key);
      expect(damaged(), pressed.join(' ')).toEqual([]);
    }
    expect(editor.toJSON().odm?.[0]?.value).toEqual(unknown.value);
    const { commands } = editor.undoManager;
    for (const _ of commands) editor.undoManager.undo();
    if (commands.length < 50) expect(editor.read().replace('|', ''), pressed.join(' ')).toBe(opened);
  },
  120_000,
);
