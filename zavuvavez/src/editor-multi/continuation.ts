import type { EditorMultiCtl } from '../editor-multi.ts';
import { ContinueWithSectionBuilder, type Section } from '../sections.ts';

/** At the end of the entry a section can bring the next one: by its type's rule, or because the user repeats it. */

const STATUS = 'continueWithSection';

/** Repeats the current kind of section at the end of the entry, until one is left empty or the user ends it. */
export function toggleContinueWithSectionMode(editor: EditorMultiCtl): boolean {
  const { _currentSection: section } = editor;
  if (editor._continueWithSection) {
    endContinuation(editor);
    return true;
  }
  if (editor._continueWithVzor) {
    editor.setContinueWithVzor(false);
    return true;
  }
  const type = section && editor.typeOf(section);
  if (!type) return false;
  // The first one repeats even if nothing is written in it yet.
  editor._continueWithSection = new ContinueWithSectionBuilder(type).code(type.code).forceSectionHasChanges(true);
  editor._statusBarStatus({
    id: STATUS,
    icon: 'repeat',
    text: `Opakovanie sekcie: <b>${type.code.toUpperCase()}</b><br />Klikni pre ukončenie`,
    action: () => endContinuation(editor),
  });
  return true;
}

function endContinuation(editor: EditorMultiCtl): void {
  if (!editor._continueWithSection) return;
  editor._continueWithSection._section.repeats = 0;
  editor._continueWithSection = false;
  editor._statusBarStatus({ id: STATUS, remove: true });
}

/** The code of the section that follows one of this type, if any does. A section that ends the series untouched is removed. */
export function getContinueWithSection(editor: EditorMultiCtl, type: Section | undefined): string | false {
  const rule = editor._continueWithSection || type?._continueWithSection;
  const code = rule?.getCode() ?? false;
  if (!code) endContinuation(editor);
  return code;
}
