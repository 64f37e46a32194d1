import type { DekurzJSON } from 'shared/entry-json';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { cleanHtml, htmlToText } from 'zavuvavez/clean-html';
import { dekurzToJSON, escapeText, JSONToDekurz, parseValue, valueToStyled } from 'zavuvavez/data';
import { Field } from 'zavuvavez/field';
import { showMessage } from 'zavuvavez/message';
import { TestEditor } from './entry-editor.ts';
import { makeSections } from './thin-catalogue.ts';

/** Markup that would run, load, or pass for a part of the entry. Each calls `attacked` if it runs. */
const HOSTILE = [
  '<img src=x onerror="attacked()">',
  '<img src="data:image/png;base64,x" onerror=attacked()>',
  '<svg onload=attacked()>',
  '<svg><script>attacked()</script></svg>',
  '<script>attacked()</script>',
  '<b onmouseover="attacked()" onfocus=attacked() autofocus tabindex=0>text</b>',
  '<span style="background:url(x)" onanimationstart=attacked()>text</span>',
  '<style>@keyframes x{}b{animation:x 1s}</style><b onanimationstart=attacked()>text</b>',
  '<iframe srcdoc="<script>parent.attacked()</script>"></iframe>',
  '<iframe src="javascript:parent.attacked()"></iframe>',
  '<a href="javascript:attacked()" id=link>text</a>',
  '<a href=" jAvAsCrIpT&colon;attacked()">text</a>',
  '<a href="java\nscript:attacked()">text</a>',
  '<math><mi xlink:href="javascript:attacked()">text</mi></math>',
  '<math><mtext><table><mglyph><style><!--</style><img title="--&gt;&lt;img src=x onerror=attacked()&gt;">',
  '<noscript><p title="</noscript><img src=x onerror=attacked()>">',
  '<form><button formaction="javascript:attacked()">text</button></form>',
  '<details open ontoggle=attacked()>text</details>',
  '<video><source onerror=attacked()></video>',
  '<input onfocus=attacked() autofocus>',
  '"><img src=x onerror=attacked()>',
  "'><img src=x onerror=attacked()>",
  '</div><img src=x onerror=attacked()><div>',
  '</section><section data-type="r"><div data-name="id">iný liek</div></section>',
  '<div data-name="id">iný liek</div>',
  '<p><label data-for="id" class="section-label">iný popis</label></p>',
  '<!--><img src=x onerror=attacked()>-->',
  '<template><img src=x onerror=attacked()></template>',
  '&lt;img src=x onerror=attacked()&gt;',
  '&#60;img src=x onerror=attacked()&#62;',
  '<base href="http://x/"><link rel=stylesheet href=x><meta http-equiv=refresh content="0;url=javascript:attacked()">',
  '<xmp><img src=x onerror=attacked()></xmp>',
  '<textarea><img src=x onerror=attacked()></textarea><img src=x onerror=attacked()>',
  '\u0000<img\u0000 src=x onerror=attacked()>',
];

let runs = 0;
let editor: TestEditor;
beforeEach(() => {
  runs = 0;
  Object.assign(globalThis, { attacked: () => runs++ });
  editor = new TestEditor(makeSections());
});
afterEach(() => {
  editor.remove();
  document.body.replaceChildren();
});

/** What must never stand in the page, whatever was let in. */
const harmful = (root: ParentNode): string[] => {
  const code = root.querySelectorAll(
    'script, style:not(.dekurz > style), iframe, svg, math, object, embed, form, input, template, base, link, meta',
  );
  const attributes = [...root.querySelectorAll('*')].flatMap((element) => [...element.attributes]);
  const runs = attributes.filter(
    ({ name, value }) => name.startsWith('on') || (/^(?:href|src)$/.test(name) && /^\s*j\s*a\s*v\s*a/i.test(value)),
  );
  return [...code, ...runs.map(({ ownerElement }) => ownerElement)].map((element) => element?.outerHTML ?? '');
};

const settled = () => new Promise((resolve) => setTimeout(resolve, 150));

test('an entry full of hostile markup opens, is edited and saved, and nothing runs', async () => {
  const value = (text: string) => ({ value: text, props: { id: text, propText: text, error: text, expr: text } });
  const json: DekurzJSON = {
    sprava: HOSTILE.map((text, order) => ({
      id: order + 1,
      order,
      props: { type: 'sprava', comment: text, priority: text, wasPrinted: text },
      value: { odosielatel: value(text), elsprava: value(text), neznáme: value(text) },
    })),
    [HOSTILE[0] as string]: [{ id: HOSTILE[0] as string, order: 99, props: {}, value: { x: value(HOSTILE[0] as string) } }],
  };
  editor.load(json);
  expect(harmful(document.body)).toEqual([]);
  // No value has become a section or a field of its own.
  expect(editor.elEdit.querySelectorAll('section')).toHaveLength(HOSTILE.length + 1);
  expect(editor.elEdit.querySelectorAll('div')).toHaveLength(2 * HOSTILE.length);

  for (let index = 0; index < HOSTILE.length; index += 3) {
    const element = editor.focusField(index % 2 ? 'odosielatel' : 'elsprava', index);
    Field.showError(element);
    await userEvent.keyboard('x{Control>}e{/Control}{Alt>}e{/Alt}{Escape}{Tab}');
  }
  expect(harmful(document.body)).toEqual([]);
  editor.load(editor.toJSON());
  const saved = editor.toJSON();
  editor.load(saved);
  expect(editor.toJSON()).toEqual(saved);
  await settled();
  expect(runs).toBe(0);
}, 60_000);

test('hostile markup is harmless through every other way in', async () => {
  const page = document.createElement('div');
  const element = document.createElement('div');
  document.body.append(page, element);
  for (const hostile of HOSTILE) {
    const section = makeSections().find(({ code }) => code === 'sprava');
    section?.byName('elsprava')?.setValue(hostile);
    section
      ?.byName('odosielatel')
      ?.setValue({ value: hostile, ids: { id: hostile, 'a"><img src=x onerror=attacked()>': 1 }, props: { [hostile]: hostile } });
    const ways = [
      cleanHtml(hostile),
      escapeText(`<b>text</b>${hostile}`, true),
      escapeText(`<b>text</b>${hostile}`, false),
      valueToStyled(`[${hostile}] ${hostile}`),
      section?.toHtml(hostile) ?? '',
      JSONToDekurz(dekurzToJSON(`<section data-type="sprava"><div data-name="elsprava">${hostile}</div></section>${hostile}`)),
    ];
    for (const html of ways) {
      page.innerHTML = html;
      expect(harmful(page), `${hostile} became ${html}`).toEqual([]);
    }
    const field = new Field('x').extraInfo('after', () => hostile).setEditor(editor);
    field.openEditor(element);
    field.setValue({ value: hostile, ids: { [hostile]: hostile }, props: { [hostile]: hostile } });
    for (const content of [hostile, () => hostile]) showMessage(element, 'info', content);
    parseValue(hostile);
    expect(harmful(document.body), hostile).toEqual([]);
  }
  await settled();
  expect(runs).toBe(0);
});

test('keys that reach behind a record change no other object', () => {
  const names = ['constructor_prototype_x', '__proto___x', 'a_constructor_prototype_x', 'a_0', 'a_length', 'a_4294967294'];
  const props = Object.fromEntries(names.map((name) => [`prop${name.charAt(0).toUpperCase()}${name.slice(1)}`, 1]));
  const json = JSON.parse(
    JSON.stringify({
      pv: [{ id: 1, order: 0, props: { type: 'pv' }, value: { typ: { value: 'a', props }, text: { value: '', props: {} } } }],
    }).replace('"typ":', '"__proto__":{"value":"","props":{}},"typ":'),
  );
  editor.load(json);
  const read = parseValue(editor.elEdit.querySelector('section') as HTMLElement);
  expect(JSON.stringify(read.typ?.props).length).toBeLessThan(100);
  expect(({} as { x?: unknown }).x).toBeUndefined();
});

test('signs that open no tag are text', () => {
  expect(htmlToText('CRP <5 & a<b')).toBe('CRP <5 & a<b');
  expect(cleanHtml('CRP <5 & a<b')).toBe('CRP &lt;5 &amp; a&lt;b');
});
