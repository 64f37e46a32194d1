import 'shared/look.css';
import 'zavuvavez/fields.css';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { cdp, userEvent } from 'vitest/browser';
import { packCopied } from 'zavuvavez/copied-sections';
import { EditorLineCtl } from 'zavuvavez/editor-line';

let host: HTMLElement;
let line: EditorLineCtl;

beforeEach(() => {
  host = document.createElement('div');
  host.innerHTML = '<div contenteditable="true"></div>';
  document.body.append(host);
  line = new EditorLineCtl(host, undefined, { editorDropdownItems: ['@kalendar', '@pacient', '@tlac'] });
  line.focus();
});
afterEach(() => {
  line.destroy();
  host.remove();
});

/** The line with marked words in brackets, blanks that don't break as "_", and the caret as "|". */
function shown(): string {
  const { start } = line._saveSelection(line.elEdit);
  const text = line.elEdit.textContent ?? '';
  const marks = [...line.elEdit.querySelectorAll('mark')].map((mark) => `[${mark.textContent}]`);
  return `${marks.join('')} ${text.slice(0, start)}|${text.slice(start)}`.replaceAll('\u00a0', '_');
}
const highlighted = () => document.querySelector('.editor-dropdown .selected')?.textContent;
const paste = (text: string) => {
  const clipboardData = new DataTransfer();
  clipboardData.setData('text/plain', text);
  line.elEdit.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
};

test('a word with "@" is completed from the list, and typing goes on behind it', async () => {
  await userEvent.keyboard('x @');
  await expect.poll(() => line.dropdown.isOpen()).toBe(true);
  expect(highlighted()).toBe(undefined);
  await userEvent.keyboard('PA');
  await expect.poll(highlighted).toBe('@pacient');
  await userEvent.keyboard('{Enter}');
  expect(shown()).toBe('[@pacient] x @pacient_|');
  expect(line.dropdown.isOpen()).toBe(false);
  await userEvent.keyboard('novák');
  expect(shown()).toBe('[@pacient] x @pacient_novák|');
});

test('who clicks beside the line has no list over the page', async () => {
  await userEvent.keyboard('@pa');
  await expect.poll(() => line.dropdown.isOpen()).toBe(true);
  line.elEdit.blur(); // the selection stays in the line
  await expect.poll(() => line.dropdown.isOpen()).toBe(false);
});

test('only a word that begins with "@" is marked', async () => {
  await userEvent.keyboard('a@b @c');
  expect(shown()).toBe('[@c] a@b @c|');
  await userEvent.keyboard('{ArrowLeft}{Backspace}');
  expect(shown()).toBe(' a@b |c');
  await userEvent.keyboard('{Control>}a{/Control}{Backspace}');
  expect(line.elEdit.innerHTML).toBe('');
});

test('a letter with an accent is composed within a marked word', async () => {
  await userEvent.keyboard('@a');
  const session = cdp();
  await session.send('Input.imeSetComposition', { text: '´', selectionStart: 1, selectionEnd: 1 });
  await session.send('Input.insertText', { text: 'é' });
  expect(shown()).toBe('[@aé] @aé|');
});

test('pasted text stays text on one line; of copied sections only what they say', async () => {
  paste('<b>a</b>\r\n@tlac x');
  expect(shown()).toBe('[@tlac] <b>a</b> @tlac x|');
  paste('');
  expect(shown()).toBe('[@tlac] <b>a</b> @tlac x|');
  paste(packCopied('<section><label>Žltačka</label><div data-name="id">áno</div></section>'));
  await expect.poll(() => line.elEdit.textContent).toBe('<b>a</b> @tlac xŽltačka áno');
});

test('Enter makes no line, with Ctrl it tells the host once', async () => {
  const told = vi.fn();
  host.addEventListener('ctrlEnter', told);
  await userEvent.keyboard('a{Enter}b{Shift>}{Enter}{/Shift}{Control>}{Enter}{/Control}c');
  expect(line.elEdit.innerHTML).toBe('abc');
  expect(told).toHaveBeenCalledOnce();
});
