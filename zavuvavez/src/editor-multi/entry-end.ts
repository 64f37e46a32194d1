import type { EditorMultiCtl } from '../editor-multi.ts';
import { focusEditable } from './context.ts';
import { getContinueWithSection } from './continuation.ts';
import { isBlankText } from './entry-dom.ts';
import { insertSection } from './operations.ts';
import { continueWithVzorNext } from './template-series.ts';

/** The caret leaves the last field of the entry: the next section of a series comes, else a line of text. */
export function goOnAtEnd(editor: EditorMultiCtl, from: Element): void {
  if (editor.options.disableInsertSection) {
    focusEditable(editor, from);
    return;
  }
  editor.asOneStep(() => {
    const { _currentSection: section } = editor;
    const code = getContinueWithSection(editor, section && editor.typeOf(section));
    if (code && insertSection(editor, code, 'after')) return;
    if (editor._continueWithVzor && continueWithVzorNext(editor)) return;
    // Where the last section was left empty, a line may have come already.
    const { _currentSection: current } = editor;
    if (editor.elEdit.contains(from) || !current || !isBlankText(current)) insertSection(editor, editor.getEmptySection(), 'last');
  });
}
