import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import {
  Field,
  FieldBulkSections,
  FieldBulkSectionsGroupable,
  FieldHtml,
  FieldList,
  FieldN,
  FieldSearchVD,
  FieldSearchVV,
} from 'zavuvavez/fields';
import type { SectionConfig } from 'zavuvavez/fields/bulk';
import type { FieldSearch } from 'zavuvavez/fields/search';
import { Section, SectionText } from 'zavuvavez/sections';
import { RichEditor } from './rich-editor.ts';

/** "m5400 503 62/2": a diagnosis and its performances. */
const parse = (text: string): SectionConfig[] =>
  text.split('\n').flatMap((line) => {
    const [diagnosis, ...performances] = line.split(/\s+/).filter(Boolean);
    return [
      ...(diagnosis ? [{ section: 'vd', fields: { id: diagnosis } }] : []),
      ...performances.map((word) => {
        const [id = '', count = '1'] = word.split('/');
        return { section: 'vv', fields: { id, count } };
      }),
    ];
  });

const makeSections = () => [
  new SectionText(),
  new Section('vd', 'Diagnóza', '', [new FieldSearchVD('id')]),
  new Section('vv', 'Výkon', '', [
    new FieldSearchVV('id').inlineSearch('inlineSearchVv'),
    new FieldN('count', 'počet').setDefault(1),
    new FieldList('mode', 'mód', '', [{ id: 'soc/VYZI', label: 'VYZI' }]),
  ]),
  new Section('vyk', 'Výkony', '', [new FieldBulkSectionsGroupable('', '', '', parse)]).makeGroupable().preferSections(['vd', 'vv']),
  new Section('bod', 'Bod', '', [new FieldBulkSections('', '', '', parse)]),
  new Section('x', 'Nález', '', [new FieldHtml('text'), new Field('last')]),
];

let editor: RichEditor;
const stored = (code: string, order: number, value: Record<string, string>) => ({
  id: order + 1,
  order,
  props: { type: code },
  value: Object.fromEntries(Object.entries(value).map(([name, text]) => [name, { value: text, props: name === 'id' ? { id: text } : {} }])),
});
const types = () => [...editor.elEdit.querySelectorAll<HTMLElement>('section')].map(({ dataset }) => dataset.type);
const linesOf = (element: Element) =>
  element.innerHTML
    .replace(/(<br>)+$/, '')
    .split('<br>')
    .map((line) => line.replace(/<[^>]*>/g, ''));
const settle = () => new Promise((resolve) => setTimeout(resolve, 30));

beforeEach(() => {
  editor = new RichEditor(makeSections());
  editor.appData.editorHelpers = () => ({
    sectionsConfigToJson: async (configs: SectionConfig[]) =>
      configs.map(({ section = '', fields = {} }) => {
        if (fields.id === 'fail') throw new Error('no server');
        return stored(section, 0, fields as Record<string, string>);
      }),
  });
});
afterEach(() => editor.remove());

describe('free text', () => {
  const load = (text: string) => editor.load({ t: [stored('t', 0, { t: text })] });

  test('visiting a text changes nothing in it', async () => {
    for (const text of ['', 'abc', 'abc<br>', 'a<br>b']) {
      load(text);
      const element = editor.focusField('t');
      expect(element.lastChild?.nodeName).toBe('BR');
      editor.blur();
      // An entry without a word has no section.
      expect(editor.toJSON().t?.[0]?.value.t?.value).toBe(text || undefined);
    }
    expect(editor.told).not.toContain('set-field-editor-value');
  });

  test('a shortcut and "." on the only line become the section', async () => {
    load('');
    editor.focusField('t');
    await userEvent.keyboard('vv.');
    expect(types()).toEqual(['vv']);
  });

  test('on a later line the section comes after the text, which loses that line', async () => {
    load('');
    const text = editor.focusField('t');
    await userEvent.keyboard('bolí hlava. Áno.{Enter}vd.');
    expect(types()).toEqual(['t', 'vd']);
    expect(text.innerHTML).toBe('bolí hlava. Áno.<br>');
  });

  test('":" opens the history search of the new section, once', async () => {
    load('');
    editor.focusField('t');
    await userEvent.keyboard('vd:');
    expect([types(), editor.asked]).toEqual([['vd'], ['history ']]);
    editor.focusField('id');
    expect(editor.asked).toHaveLength(1);
  });

  test('"." within the text is a full stop; alone it opens the list of sections', async () => {
    load('');
    const text = editor.focusField('t');
    await userEvent.keyboard('.{Backspace}vd x{ArrowLeft}{ArrowLeft}.');
    expect([text.textContent, editor.asked, types()]).toEqual(['vd. x', ['sections'], ['t']]);
  });

  test('a template takes the place of its shortcut, an unknown one leaves it', async () => {
    load('');
    const text = editor.focusField('t');
    await userEvent.keyboard('nic#');
    await settle();
    expect(text.textContent).toBe('nic#');
    await userEvent.keyboard('{Enter}bolest#');
    await settle();
    expect([text.innerHTML, editor.asked]).toEqual(['nic#<br>', ['template nic', 'template bolest']]);
  });

  test("bold is the browser's, a selection offers formats once, a line is copied to the end", async () => {
    load('a<br>b');
    const text = editor.focusField('t');
    await userEvent.keyboard('{Shift>}{ArrowRight}{/Shift}{Control>}b{/Control}');
    expect(text.innerHTML).toBe('<b>a</b><br>b<br>');
    expect(editor.asked).toEqual(['formats']);
    await userEvent.keyboard('{ArrowLeft}{Control>}{Shift>}D{/Shift}{/Control}');
    expect(linesOf(text)).toEqual(['a', 'b', 'a']);
  });
});

describe('texts that become sections', () => {
  test('a bulk text is replaced by its sections; a failure leaves it', async () => {
    for (const [typed, expected] of [
      ['fail 503', ['bod', 'x']],
      ['m5400 503{Enter}k30', ['vd', 'vv', 'vd', 'x']],
    ] as const) {
      editor.load({ bod: [stored('bod', 0, {})], x: [stored('x', 1, {})] });
      editor.focusField('bod');
      await userEvent.keyboard(typed);
      editor.focusField('last', 1);
      await settle();
      expect(types()).toEqual(expected);
    }
  });

  test.each(['bod', 'vyk'])('the sections of "%s" come late: whoever writes on elsewhere is not disturbed', async (code) => {
    const helpers = editor.appData.editorHelpers?.() as object;
    let find = () => {};
    const patchHistorySections = (records: unknown) => new Promise((done) => (find = () => done(records)));
    editor.appData.editorHelpers = () => ({ ...helpers, patchHistorySections });
    editor.load({ [code]: [stored(code, 0, {})], x: [stored('x', 1, {})] });
    editor.focusField(code);
    await userEvent.keyboard('m5400 503');
    editor.focusField('text', 1);
    await userEvent.keyboard('kon');
    await settle();
    find();
    await expect.poll(types).toEqual([...(code === 'vyk' ? [code] : []), 'vd', 'vv', 'x']);
    await userEvent.keyboard('trola');
    expect(editor.field('text', types().indexOf('x')).textContent).toBe('kontrola');
  });

  const members = () =>
    (editor.toJSON().vv ?? []).map(({ id, value, props }) => [id, value.id?.value, value.count?.value, value.mode?.value, props.comment]);
  function loadGroup() {
    const vv = [stored('vv', 2, { id: '503', count: '1', mode: 'VYZI' }), stored('vv', 3, { id: '62', count: '2', mode: 'VYZI' })];
    Object.assign(vv[1]?.props ?? {}, { comment: 'pozri' });
    const group = { vyk: [stored('vyk', 0, { vyk: 'm5400 503 62/2' })], vd: [stored('vd', 1, { id: 'M54.00' })], vv };
    editor.load({ ...group, x: [stored('x', 4, {})] });
  }
  async function retype(text: string) {
    const element = editor.focusField('vyk');
    getSelection()?.selectAllChildren(element);
    await userEvent.keyboard(text);
    editor.focusField('last', types().indexOf('x'));
    await settle();
  }

  test('members follow the text and keep what it does not tell', async () => {
    loadGroup();
    await retype('m5400 503 62/3 504');
    expect(types()).toEqual(['vyk', 'vd', 'vv', 'vv', 'vv', 'x']);
    expect(members()).toEqual([
      [3, '503', '1', 'VYZI', undefined],
      [expect.any(Number), '62', '3', 'VYZI', 'pozri'],
      [expect.any(Number), '504', '1', '', undefined],
    ]);
    await retype('m5400 504');
    expect(members()).toEqual([[expect.any(Number), '504', '1', '', undefined]]);
    expect(editor.ignoreChildrenChange).toBe(false);
  });

  test("a text that was only visited, or can't be converted, leaves the members", async () => {
    loadGroup();
    const before = members();
    editor.focusField('vyk');
    editor.focusField('last', 4);
    await settle();
    expect(members()).toEqual(before);

    vi.spyOn(console, 'error').mockImplementationOnce(() => {});
    await retype('fail 503');
    expect(members()).toEqual(before);
    expect(editor.ignoreChildrenChange).toBe(false);
    await retype('m5400 503 9');
    expect(members().map(([, id]) => id)).toEqual(['503', '9']);
  });

  test('a code is searched for the word at the caret and put in its place', async () => {
    loadGroup();
    const asked: { field: FieldSearch; text: unknown }[] = [];
    editor.elEdit.addEventListener('multi-editor:open-field-search-editor', (event) => {
      const field = (event as CustomEvent<FieldSearch>).detail;
      asked.push({ field, text: field.startFilter });
    });
    const text = editor.focusField('vyk');
    getSelection()?.selectAllChildren(text);
    await userEvent.keyboard('k30 25{Enter}m54 1{ArrowUp}{Home}{ArrowRight}{F2}');
    expect(asked.at(-1)?.text).toBe('@diagnoza k30');
    asked.at(-1)?.field.searchSelect({ classId: 'diagnoza', payloadSlim: { ids: { id: 'k30.1' } } });
    expect(linesOf(text)).toEqual(['k30.1 25', 'm54 1']);
    await userEvent.keyboard('{End}{F2}');
    expect(asked.at(-1)?.text).toBe('@vykon 25');
    asked.at(-1)?.field.searchSelect({ classId: 'vykon', payloadSlim: { ids: { id: '250b' } } });
    await userEvent.keyboard('/2');
    expect(linesOf(text)).toEqual(['k30.1 250b/2', 'm54 1']);
  });
});
