import './page.css';
import type { DekurzJSON } from 'shared/entry-json';
import { JSONToDekurz } from 'zavuvavez/data';
import { getVeskSections } from 'zavuvavez/vesk-setup';
import { entryOf, TestEditor } from '../entry-editor.ts';

/**
 * The entry editor alone, with the real section types and nothing around it: `npm run page -w zavuvavez`. What it tells its
 * host is listed beside it, above the entry as it would be stored.
 */
const find = <T extends Element>(selector: string) => document.querySelector(selector) as T;
const [nav, host, told, stored] = [find<HTMLElement>('nav'), find<HTMLElement>('main'), find('output'), find('pre')];

const sections = getVeskSections({}, true);
const editor = new TestEditor(sections, { placeholder: 'Píšte…' });
host.append(editor.el);
editor.setScrollContainer(host);

const text = 'Pacient udáva bolesť hlavy a teplotu 38,5 °C. '.repeat(8);
const day = entryOf(
  ['s', { s: text }],
  ['o', { o: 'Pri vedomí, orientovaný.<br>Dýchanie čisté.' }],
  ['zfp', { vyska: '180', vaha: '81' }],
  ['vd', { id: '[J06.9] Akútna infekcia horných dýchacích ciest' }],
  ['r', { id: 'PARALEN 500', schedule: '1-1-1', qty: '1' }],
  ['t'],
);
const long = entryOf(
  ...Array.from({ length: 30 }, () => [['s', { s: text }] as const, ['r', { id: 'PARALEN 500', qty: '2' }] as const]).flat(),
);

const choices: Readonly<Record<string, () => void>> = {
  'Prázdny záznam': () => open({}),
  'Bežný záznam': () => open(day),
  '60 sekcií': () => open(long),
  Vypnúť: () => editor.destroy(),
  Zapnúť: () => editor.start(),
};
for (const [label, run] of Object.entries(choices)) {
  const button = nav.appendChild(document.createElement('button'));
  button.textContent = label;
  button.addEventListener('click', run);
}

function open(entry: DekurzJSON): void {
  editor.setValue(JSONToDekurz(entry, sections));
  show();
}
function show(): void {
  stored.textContent = JSON.stringify(editor.toJSON(), null, 1);
}

const events = [
  ...['section-inserted', 'section-changed', 'section-changed-bulk', 'section-removed', 'section-removed-bulk', 'section-moved'],
  ...['open-field-editor', 'open-field-search-editor', 'open-field-vm-editor', 'open-field-file-editor', 'ui-message'],
  ...['open-section-comment-editor', 'open-section-history-search', 'set-section-to-mask-panel', 'show-statusbar-message'],
].map((name) => `multi-editor:${name}`);
for (const name of ['focus', 'blur', ...events]) {
  editor.el.addEventListener(name, (event) => {
    const { detail } = event as CustomEvent<{ name?: string; data?: { id: unknown } } | undefined>;
    told.prepend(`${name.replace('multi-editor:', '')} ${detail?.name ?? detail?.data?.id ?? ''}\n`);
    show();
  });
}
open(day);
