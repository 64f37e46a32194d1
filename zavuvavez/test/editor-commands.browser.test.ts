import { formatDate } from 'shared/dates';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { dekurzToText } from 'zavuvavez/dekurz-to-text';
import { runEditorAction } from 'zavuvavez/editor-multi/actions';
import type { ContextMenu, MenuItem } from 'zavuvavez/editor-multi/services';
import type { FieldSearch } from 'zavuvavez/fields/search';
import { getVeskSections } from 'zavuvavez/vesk-setup';
import { entryOf, TestEditor } from './entry-editor.ts';

let editor: TestEditor;
let menu: readonly MenuItem[] = [];
let isMenuOpen = false;
const contextMenu: ContextMenu = {
  dropdown: {
    close: () => {
      isMenuOpen = false;
    },
  },
  open: (items, _position, { onOpen }) => {
    menu = items;
    onOpen?.();
    isMenuOpen = true;
  },
};
beforeEach(() => {
  menu = [];
  editor = new TestEditor(getVeskSections({}, true), {}, { contextMenu });
});
afterEach(() => editor.remove());

const types = () => editor.shown().map(({ dataset }) => dataset.type);
const labels = () => menu.map(({ label }) => label);
const choose = (label: string) => menu.find((item) => item.label === label)?.callback();
const rightClick = (element: Element | null | undefined) => userEvent.click(element as Element, { button: 'right' });

describe('the context menu', () => {
  test('of a section label offers what the section allows, and the text fields more', async () => {
    editor.load(entryOf(['o', { o: 'a' }], ['t', { t: 'b' }]));
    await rightClick(editor.shown()[0]?.querySelector('.section-label'));
    const ofSection = labels();
    expect(ofSection.slice(0, 4)).toEqual([
      'Upraviť komentár sekcie',
      'vyššia priorita',
      'vysoká priorita',
      'Označ všetky sekcie ako táto vyššou prioritou',
    ]);
    expect(ofSection.slice(-4)).toEqual(['Vráť zmenu', 'Urob zmenu znova', 'Označiť nasledujúcu sekciu', 'Označiť predchádzajúcu sekciu']);
    await rightClick(editor.field('t', 1));
    expect(labels().filter((label) => !ofSection.includes(label))).toEqual([
      'Vložiť typ sekcie/Ukáž možnosti',
      'Vložiť vzor',
      'Vložiť dynamický text',
      'Vložiť sekciu z histórie',
      'Zamknúť pole',
    ]);
  });

  test('its commands work on what was clicked, wherever the caret was', async () => {
    editor.load(entryOf(['o', { o: 'a' }], ['vd', { text: 'x' }], ['t', { t: 'b' }]));
    editor.focusField('o');
    await rightClick(editor.shown()[1]?.querySelector('.section-label'));
    choose('Zduplikuj sekciu');
    expect(types()).toEqual(['o', 'vd', 'vd', 't']);
    choose('Vráť zmenu');
    expect(types()).toEqual(['o', 'vd', 't']);
    await rightClick(editor.shown()[0]?.querySelector('.section-label'));
    choose('Vymaž celú sekciu');
    expect(types()).toEqual(['vd', 't']);
  });

  test('stays open when the pointer is let go', async () => {
    editor.load(entryOf(['o', { o: 'a' }], ['vd', { text: 'x' }]));
    editor.focusField('o');
    for (const section of editor.shown()) {
      await rightClick(section.querySelector('.section-label'));
      await new Promise((done) => setTimeout(done, 50)); // the editor looks for the caret a moment later
      expect(isMenuOpen).toBe(true);
    }
  });

  test('opens by its key below the field, and not in an entry that is only read', async () => {
    editor.load(entryOf(['t', { t: 'b' }]));
    editor.focusField('t');
    await userEvent.keyboard('{Control>}{Shift>}m{/Shift}{/Control}');
    expect(labels()).toContain('Vložiť vzor');
    menu = [];
    editor.setOption('disableInsertSection', true);
    editor.setOption('disableRemoveSection', true);
    await userEvent.keyboard('{Control>}{Shift>}m{/Shift}{/Control}');
    expect(menu).toEqual([]);
  });
});

describe('texts that the program writes', () => {
  const open = '{F9}';

  test('the day, in place of what is selected', async () => {
    editor.load(entryOf(['t', { t: 'dnes prišiel' }]));
    editor.caretIn('t', 0, 0, 4);
    await userEvent.keyboard(`${open}{ArrowDown}{ArrowDown}{ArrowDown}{Enter}`);
    expect(editor.read()).toBe(`t:${formatDate(new Date(), 'DD.MM.YYYY')}| prišiel`);
    await userEvent.keyboard('{Control>}z{/Control}');
    expect(editor.field('t').textContent).toBe('dnes prišiel');
    await userEvent.keyboard(`{Alt>}l{/Alt}${open}{ArrowDown}{ArrowDown}{ArrowDown}{Enter}`);
    expect(editor.field('t').textContent).toBe('dnes prišiel');
    expect(document.getElementById('editor-message')?.textContent).toContain('zamknuté');
  });

  test('an earlier entry comes into the entry that asked for it, and into no other', async () => {
    const earlier = entryOf(['o', { o: 'nález' }]);
    const asked: FieldSearch[] = [];
    editor.remove();
    const templateToHtml = async () => '<section data-type="o" data-x-id="1"><div class="FieldHtml" data-name="o">nález</div></section>';
    editor = new TestEditor(getVeskSections({}, true), {}, { templateToHtml });
    editor.el.addEventListener('multi-editor:open-field-search-editor', (event) => asked.push((event as CustomEvent<FieldSearch>).detail));
    const found = { classId: 'zz_session', getDekurz: () => earlier } as never;
    for (const [opensOther, expected] of [
      [false, ['o']],
      [true, ['t']],
    ] as const) {
      editor.load(entryOf(['t', { t: '' }]));
      editor.focusField('t');
      await userEvent.keyboard(`${open}{Enter}`);
      if (opensOther) editor.load(entryOf(['t', { t: 'iný pacient' }]));
      asked.at(-1)?.searchSelect(found);
      await new Promise((resolve) => setTimeout(resolve, 20));
      expect(types()).toEqual(expected);
    }
  });

  test('a result that somebody has typed comes as text with its day and unit', async () => {
    const earlier = entryOf(['lv', { id: 'CRP (mg/l)', value: '85' }], ['lv', { id: 'INR', value: '2,4' }]);
    let search: FieldSearch | undefined;
    editor.remove();
    editor = new TestEditor(getVeskSections({}, true), {}, { dekurzToText: (json) => dekurzToText(json, false, false) });
    editor.el.addEventListener('multi-editor:open-field-search-editor', (event) => {
      search = (event as CustomEvent<FieldSearch>).detail;
    });
    editor.load(entryOf(['t', { t: '' }]));
    editor.focusField('t');
    await userEvent.keyboard(`${open}{ArrowDown}{Enter}`);
    expect(search?.startFilter).toBe('@zz t=s s=b-lv,lv ');
    const props = { section: earlier.lv?.[0], time: '2026-03-05T09:00:00.000Z' };
    search?.searchSelect({ classId: 'zz_section', getDekurz: () => earlier, payloadSlim: { props } } as never);
    await expect.poll(() => editor.field('t').textContent).toBe('05.03.2026. CRP (mg/l):85');
  });
});

test('an earlier visit leaves what was measured then, and its prescription that was withdrawn', async () => {
  const earlier = entryOf(['r', { id: 'A', barcode: '987' }], ['zfp', { sys: '165' }], ['o', { o: 'nález' }]);
  const asked: FieldSearch[] = [];
  editor.el.addEventListener('multi-editor:open-field-search-editor', (event) => asked.push((event as CustomEvent<FieldSearch>).detail));
  editor.appData.editorHelpers = () => ({ withdrawnFor: () => ['987'] });
  editor.load(entryOf(['zfp', { sys: '130' }], ['t', { t: '' }]));
  editor.focusField('t', 1);
  await userEvent.keyboard('{F9}{Enter}');
  const payloadSlim = { props: { time: '2026-03-05T09:00:00.000Z' } };
  const inserted = vi.fn();
  editor.el.addEventListener('multi-editor:template-inserted', inserted);
  const choose = (visit: object) => asked.at(-1)?.searchSelect({ classId: 'zz_session', getDekurz: () => visit, payloadSlim } as never);
  // Of a visit that held nothing else its summary doesn't come either.
  choose(entryOf(['r', { id: 'A', barcode: '987' }]));
  await new Promise((resolve) => setTimeout(resolve, 20));
  expect(inserted).not.toHaveBeenCalled();
  choose(earlier);
  await expect.poll(types).toEqual(['zfp', 'o']);
  await expect.poll(() => inserted.mock.calls.length).toBe(1);
  expect(editor.field('sys').textContent).toBe('130');
});

test('Ctrl+F5 inserts the template 5, the own one before one of a collection, and waits for templates that are still coming', async () => {
  const stored = (id: string, shortcut: string, source: string, code: string) => ({
    id,
    doc: { title: id, shortcut, source },
    data: entryOf([code, { [code]: id }]),
  });
  const templates = [stored('cudzi', '5', 'zbierka', 's'), stored('vlastny', '5', '', 'o'), stored('iny', '6', '', 'z')];
  let isCompleted = false;
  editor.appData.templates = () => ({
    isRemoteSyncCompleted: () => isCompleted,
    findAll: async () => templates,
    getById: async (id: string) => templates.find((each) => each.id === id),
  });
  editor.load(entryOf(['t', {}]));
  editor.focusField('t');
  isCompleted = true;
  await userEvent.keyboard('{Control>}{F5}{/Control}');
  await expect.poll(() => editor.read()).toBe('o:|vlastny');
  await userEvent.keyboard('{Control>}{F6}{/Control}');
  await expect.poll(types).toEqual(['o', 'z']);
});

test.each(['{Control>}{Delete}{/Control}', '{F12}'])('%s removes the section, in a field that takes no typing too', async (keys) => {
  editor.load(entryOf(['vd', { id: '[J00] Nádcha' }], ['t', { t: 'a' }]));
  editor.focusField('id');
  await userEvent.keyboard(keys);
  expect(types()).toEqual(['t']);
});

test('an open list without a search box has the keys, but letters are still written', async () => {
  editor.load(entryOf(['t', { t: 'a' }], ['t', { t: 'b' }]));
  editor.caretIn('t', 0, 1);
  await userEvent.keyboard('{F9}{Control>}d{/Control}x{Tab}y');
  expect(editor.read()).toBe('t:axy|\nt:b');
});

test('the actions of a section run its own code and tell the host', async () => {
  const callback = vi.fn();
  const told = vi.fn();
  const type = getVeskSections({}, true).map((each) => (each.code === 'o' ? each.clone() : each));
  type
    .find(({ code }) => code === 'o')
    ?.addActions([
      { label: 'Nedostupná', isAvailable: () => false },
      { label: 'Zmeň', callback, event: 'change' },
    ]);
  editor.remove();
  editor = new TestEditor(type);
  editor.el.addEventListener('multi-editor:execute-section-action', told);
  editor.load(entryOf(['o', { o: 'a' }]));
  editor.focusField('o');
  await userEvent.keyboard('{Control>}{Alt>}a{/Alt}{/Control}{Enter}');
  expect(callback).toHaveBeenCalledWith(expect.objectContaining({ node: editor.shown()[0], data: { o: expect.anything() } }));
  expect(told).toHaveBeenCalledOnce();
});

test.each<[action: string, data: object, before: string[], after: string[]]>([
  ['append_section', { section: 'r' }, ['t'], ['vd', 'r']],
  ['append_section', { section: 'r', options: { insertVdForR: false } }, ['t'], ['r']],
  ['append_section', { section: ['r', 'r'] }, ['t'], ['vd', 'r', 'vd', 'r']],
  ['append_section', { section: ['vd', 'r'] }, ['t'], ['vd', 'r']],
  ['append_section', { section: 'r' }, ['vd'], ['vd', 'r']],
  ['append_section', { section: 'constructor' }, ['o'], ['o']],
  ['appendSection', { section: 'o', options: { append: true } }, ['vd', 'p'], ['vd', 'p', 'o']],
])('%s with %j behind %j', async (action, data, before, after) => {
  editor.load(entryOf(...before.map((code) => [code, code === 't' ? {} : { text: 'a', o: 'a' }] as const)));
  editor.focusSection(editor.shown()[0] as HTMLElement);
  await runEditorAction(editor, { action, data: data as Record<string, unknown> });
  expect(types()).toEqual(after);
});

test.each(['toString', 'constructor', 'get_value'])('the editor has no action "%s"', (action) => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  expect(runEditorAction(editor, { action, data: {} })).toBeUndefined();
  expect(log).toHaveBeenCalledWith(`Editor action '${action}' does not exist`);
  log.mockRestore();
});
