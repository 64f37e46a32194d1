import { afterEach, beforeEach, expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { dekurzToJSON, JSONToDekurz } from 'zavuvavez/data';
import { parseMarkup } from 'zavuvavez/markup';
import { writeInner } from 'zavuvavez/write-html';
import { TestEditor } from './entry-editor.ts';
import { storedEntry } from './stored-entries.ts';
import { makeSections } from './thin-catalogue.ts';

test('the page and a worker without one write the same markup and read the same entry', async () => {
  const sections = makeSections();
  const worker = new Worker(new URL('./render-worker.ts', import.meta.url), { type: 'module' });
  for (let seed = 1; seed <= 5; seed++) {
    const json = storedEntry(seed, sections, 40);
    const html = JSONToDekurz(json, sections);
    expect(dekurzToJSON(html), `seed ${seed}`).toEqual(json);
    const answer = new Promise<{ html: string; json: unknown }>((resolve, reject) => {
      worker.onmessage = ({ data }) => resolve(data);
      worker.onerror = reject;
    });
    worker.postMessage(json);
    const rendered = await answer;
    expect(rendered.html, `seed ${seed}`).toBe(html);
    expect(rendered.json, `seed ${seed}`).toEqual(json);
    // What the parser of the page makes of it is written the same again.
    const again = writeInner(parseMarkup(html));
    expect(writeInner(parseMarkup(again))).toBe(again);
  }
  worker.terminate();
});

const field = (value = '', props = {}) => ({ value, props });
const stored = (code: string, value: Record<string, ReturnType<typeof field>>) => ({
  [code]: [{ id: 1, order: 0, props: { type: code }, value }],
});

let editor: TestEditor;
beforeEach(() => {
  editor = new TestEditor(makeSections());
});
afterEach(() => editor.remove());

test('signs typed into a plain field are the same after three saves', async () => {
  editor.load(stored('pv', { typ: field(), text: field() }));
  const typ = editor.focusField('typ');
  await userEvent.keyboard('CRP <5 & a<b{Tab}');
  expect(typ.textContent).toBe('CRP <5 & a<b');
  const first = editor.toJSON();
  for (let save = 0; save < 3; save++) {
    editor.load(editor.toJSON());
    editor.focusField('typ');
    await userEvent.keyboard('{Tab}');
  }
  expect(editor.toJSON()).toEqual(first);
  expect(editor.field('typ').textContent).toBe('CRP <5 & a<b');
});

test('a locked field takes no typing until it is unlocked, and says so', async () => {
  const told = () => document.getElementById('editor-message')?.textContent;
  editor.load(stored('pv', { typ: field('ekg'), text: field() }));
  const typ = editor.focusField('typ');
  await userEvent.keyboard('{Alt>}l{/Alt}x{Backspace}');
  expect([typ.textContent, told()]).toEqual(['ekg', expect.stringContaining('Alt + L')]);
  await userEvent.keyboard('{Alt>}l{/Alt}x');
  expect([typ.textContent, told()]).toEqual(['xekg', undefined]);

  editor.load(stored('pv', { typ: field('ekg'), text: field('nález') }));
  const text = editor.focusField('text');
  for (const [lines, message] of [
    ['nález', expect.stringContaining('Alt + L')],
    ['náleznález', undefined],
  ]) {
    await userEvent.keyboard('{Alt>}l{/Alt}{Control>}{Shift>}d{/Shift}{/Control}');
    expect([text.textContent, told()]).toEqual([lines, message]);
  }
});

test('an expression shows what it gives and can be seen, changed and left alone', async () => {
  editor.load(stored('pv', { typ: field(), text: field() }));
  const typ = editor.focusField('typ');
  await userEvent.keyboard('=x{Tab}');
  expect([typ.textContent, typ.getAttribute('data-expr')]).toEqual(['x', '=x']);

  editor.focusField('typ');
  await userEvent.keyboard('{Alt>}e{/Alt}');
  expect(typ.textContent).toBe('=x');
  await userEvent.keyboard('{Escape}');
  expect([typ.textContent, typ.getAttribute('data-expr')]).toEqual(['x', '=x']);

  await userEvent.keyboard('{Alt>}e{/Alt}{End}y{Enter}');
  expect([typ.textContent, typ.getAttribute('data-expr')]).toEqual(['xy', '=xy']);
});
