import 'shared/look.css';
import 'zavuvavez/editor.css';
import { history } from 'prosemirror-history';
import { schema } from 'prosemirror-schema-basic';
import { EditorState, TextSelection } from 'prosemirror-state';
import { EditorView } from 'prosemirror-view';
import { JSONToDekurz } from 'zavuvavez/data';
import { EditorMultiCtl } from 'zavuvavez/editor-multi';
import { makeSections } from '../zavuvavez/test/thin-catalogue.ts';
import { entry } from './entry-documents.page.ts';

/** An entry of 60 sections in three editors, each with the caret in a text in its middle. */

const MIDDLE = 30;

function host(): HTMLElement {
  document.body.replaceChildren();
  const element = document.body.appendChild(document.createElement('div'));
  element.innerHTML = '<div class="dekurz" contenteditable="true" tabindex="0" lang="sk" spellcheck="false"></div>';
  return element;
}
const middleText = (root: Element) => root.querySelectorAll('section')[MIDDLE]?.querySelector('div[data-name]') as HTMLElement;

export function openEntryEditor(): void {
  const element = host();
  const sections = makeSections();
  const editor = new EditorMultiCtl(element, {}, { sections, trackSections: true });
  editor.setParentNode(element);
  editor.setValue(JSONToDekurz(entry, sections));
  editor.focusEditable(middleText(element));
}

/** The same markup without an editor and its style. */
export function openBareElement(): void {
  const editable = host().firstElementChild as HTMLElement;
  editable.className = '';
  editable.innerHTML = JSONToDekurz(entry, makeSections());
  const text = middleText(editable);
  editable.focus();
  getSelection()?.collapse(text.firstChild, 0);
  text.scrollIntoView({ block: 'end' });
}

/** The same lines of text as paragraphs of the toolkit, with its undo history. */
export function openToolkit(): void {
  const element = host();
  element.innerHTML = JSONToDekurz(entry, makeSections());
  const lines = [...element.querySelectorAll('section')].map((section) =>
    [...section.querySelectorAll('div[data-name]')].flatMap((field) => field.innerHTML.split('<br>')),
  );
  const paragraph = (line: string) => {
    const text = Object.assign(document.createElement('div'), { innerHTML: line }).textContent;
    return schema.node('paragraph', null, text ? [schema.text(text)] : []);
  };
  const doc = schema.node('doc', null, lines.flat().map(paragraph));
  element.replaceChildren();
  const place = doc.children.slice(0, lines.slice(0, MIDDLE).flat().length).reduce((sum, { nodeSize }) => sum + nodeSize, 1);
  const state = EditorState.create({ doc, plugins: [history()], selection: TextSelection.create(doc, place) });
  const view = new EditorView(element, { state });
  view.focus();
  view.dispatch(view.state.tr.scrollIntoView());
}
