import { afterEach, beforeEach, expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { evaluateSection } from 'zavuvavez/editor-multi/evaluation';
import { TestEditor } from './entry-editor.ts';
import { makeSections } from './thin-catalogue.ts';

const field = (value = '', props = {}) => ({ value, props });
const record = (type: string, id: number, value: Record<string, ReturnType<typeof field>>, props = {}) => ({
  id,
  order: id - 1,
  props: { type, ...props },
  value,
});

let editor: TestEditor;
beforeEach(() => {
  editor = new TestEditor(makeSections());
});
afterEach(() => editor.remove());

test('a change works out other fields, shows and hides them and finds errors, in its own section', async () => {
  const measures = () => ({ vyska: field(), vaha: field(), bmi: field(), obvod: field() });
  editor.load({ zfp: [record('zfp', 1, measures()), record('zfp', 2, measures())] });
  expect(editor.field('obvod').classList.contains('hidden')).toBe(true);
  expect(Object.keys(editor.toJSON().zfp?.[0]?.value ?? {})).toEqual(['vyska', 'vaha', 'bmi']);

  editor.focusField('vyska');
  await userEvent.keyboard('180{Tab}130{Tab}');
  expect(editor.field('bmi').textContent).toBe('40');
  expect(editor.field('obvod').classList.contains('hidden')).toBe(false);
  expect(editor.field('bmi', 1).textContent).toBe('');

  editor.focusField('vaha');
  await userEvent.keyboard('1130{Tab}');
  const section = editor.field('vaha').closest('section');
  expect(editor.field('vaha').getAttribute('data-error')).toBe('Neuveriteľná hmotnosť');
  expect([section?.className, section?.querySelector('aside')?.textContent]).toEqual(['err _focus', 'error']);
  expect(editor.toJSON()._).toEqual({ errors: { 1: ['vaha'] } });
});

test('rules of another section of the kind leave what is being typed alone', async () => {
  const text = () => ({ typ: field('ekg'), text: field() });
  editor.load({ pv: [record('pv', 1, text()), record('pv', 2, text())] });
  const first = editor.focusField('typ');
  const type = editor.getParentSectionObj(first);
  const second = editor.field('typ', 1).closest('section') as HTMLElement;
  type?.validate((_values, section) => section.byName('typ')?.setError('chyba'));
  evaluateSection(editor, second);
  await userEvent.keyboard('x{Tab}');
  expect([first.textContent, editor.field('typ', 1).textContent]).toEqual(['xekg', 'ekg']);
  expect(editor.field('typ', 1).getAttribute('data-error')).toBe('chyba');
});

test('the context menu offers the other priorities, and one for all sections of the kind', () => {
  const visit = (id: number, priority: number) => record('s', id, { s: field('a') }, priority ? { priority } : {});
  editor.load({ s: [visit(1, 10), visit(2, 20), visit(3, 0)] });
  const element = editor.field('s');
  const menu = editor.getParentSectionObj(element)?.fields[0]?.getContextMenu(element) ?? [];
  const choices = menu.filter((entry) => typeof entry !== 'string');
  expect(choices.map(({ label }) => label)).toEqual([
    'normálna priorita',
    'vysoká priorita',
    'Označ všetky sekcie ako táto vyššou prioritou',
  ]);
  // The keys of the field follow those of the section.
  expect(menu.slice(4, 9)).toContain(editor.getKbd().lockField);

  choices[2]?.callback();
  const priorities = () => editor.toJSON().s?.map(({ props }) => props.priority);
  expect(priorities()).toEqual([10, 20, 10]);
  choices[0]?.callback();
  expect(priorities()).toEqual([undefined, 20, 10]);
  expect(element.closest('section')?.querySelector('aside')?.children).toHaveLength(0);
});

test('a message stands beside its element, and only one at a time', async () => {
  editor.load({ obj: [record('obj', 1, { date: field('1.2.'), text: field('a', { error: 'Neznámy <b>dôvod</b>' }) }, { objId: 'x' })] });
  // The pointer may still rest where a test before this one has left it, and shows messages, too.
  editor.elEdit.style.pointerEvents = 'none';
  const text = editor.focusField('text');
  await userEvent.keyboard('{Control>}i{/Control}');
  const shown = () => [...document.querySelectorAll('#editor-message')].map(({ className, textContent }) => [className, textContent]);
  expect(shown()).toEqual([['editor-message-info', 'Dôvod návštevy']]);
  await userEvent.keyboard('{Control>}e{/Control}');
  expect(shown()).toEqual([['editor-message-error', 'Neznámy <b>dôvod</b>']]);
  expect(text.className).toContain('show-message message-error');
  await userEvent.keyboard('{Control>}e{/Control}');
  expect([shown(), text.className]).toEqual([[], 'Field _focus']);
});

test('a diagnosis gets a track id and tells its code beside the label', () => {
  editor.load({ vd: [record('vd', 1, { id: field('[J06.9] zápal', { id: 'J06.9' }), poznamka: field() })] });
  const section = editor.field('id').closest('section');
  expect(section?.getAttribute('data-x-tid')).toBe('1');
  expect(section?.querySelector('.label-info')?.textContent).toBe('kód J06.9\u200b');
  expect(section?.querySelector('.section-label')?.nextElementSibling?.className).toContain('label-info-id');
});
