import { escapeHtml } from 'shared/escape-html';
import type { EditorMultiCtl } from '../editor-multi.ts';
import { parseMarkup } from '../markup.ts';
import { writeNode } from '../write-html.ts';
import { toggleContinueWithSectionMode } from './continuation.ts';
import { codeOf } from './entry-dom.ts';
import { insertHtml } from './insert-html.ts';
import { storedContent, type Template, tellFailure } from './templates.ts';

/** The sections of a template one after the other: each comes when the one before has been written. */

const STATUS = 'continueWithVzor';

/** Begins with the template's first section, or ends the series. */
export function setContinueWithVzor(editor: EditorMultiCtl, template: Template | false): void {
  if (!template) {
    if (!editor._continueWithVzor) return;
    editor._continueWithVzor = false;
    editor._continueWithVzorIndex = 0;
    editor.el.querySelector(':scope > .editor-info')?.remove();
    editor._statusBarStatus({ id: STATUS, remove: true });
    return;
  }
  const isSameEntry = editor.rememberEntry();
  const current = editor.injected.templateToHtml?.(template, editor);
  if (!current) begin(editor, template, storedContent(editor, template));
  else
    current.then(
      (html) => isSameEntry() && begin(editor, template, html),
      (error) => tellFailure(editor, error),
    );
}

function begin(editor: EditorMultiCtl, template: Template, html: string): void {
  if (editor._continueWithSection) toggleContinueWithSectionMode(editor);
  editor._continueWithVzor = [...parseMarkup(html).querySelectorAll('section')]
    .filter((section) => editor.typeOf(section))
    .map((section) => ({ type: codeOf(section), html: writeNode(section) }));
  editor._continueWithVzorIndex = 0;
  if (!continueWithVzorNext(editor)) return;
  editor._statusBarStatus({
    id: STATUS,
    icon: 'toc',
    text: `Použitý vzor: <b>${escapeHtml(template.title ?? '')}</b><br />Klikni pre ukončenie`,
    action: () => setContinueWithVzor(editor, false),
  });
}

/** Inserts the next section. After the last one the series ends, and the answer is false. */
export function continueWithVzorNext(editor: EditorMultiCtl): boolean {
  const next = (editor._continueWithVzor || [])[editor._continueWithVzorIndex];
  if (!next) {
    setContinueWithVzor(editor, false);
    return false;
  }
  insertHtml(editor, next.html, undefined, undefined, { isTemplate: true });
  showProgress(editor);
  editor._continueWithVzorIndex++;
  return true;
}

/** Lists the sections, with the one that has just come marked. */
function showProgress(editor: EditorMultiCtl): void {
  const { _continueWithVzor: series, _continueWithVzorIndex: present } = editor;
  const rows = (series || []).map(({ type }, index) => {
    const label = editor.sectionList.labelOf(type);
    const place = index === present ? 'current' : index < present ? 'prev' : 'next';
    return label && `<li class="${place}">${label}</li>`;
  });
  const info = editor.el.querySelector(':scope > .editor-info') ?? editor.el.appendChild(document.createElement('div'));
  info.className = 'editor-info';
  info.innerHTML = `<ul>${rows.filter(Boolean).join('')}</ul>`;
}
