import { type HrTypeInfo, types } from '#configs/session-info';
import { simpleConfirmDialog } from '#libs/dialogs';
import type { DropdownItem } from '#resources/components/action-dropdown';
import type { EditorMulti } from '#resources/editor/editor-multi.tsx';

const ACCOUNTING = 'accounting-document';
const QUESTION = 'Zmena na tento typ dokladu vymaže jeho aktuálny obsah. Súhlasíte so zmazaním ?';

/**
 * Another kind of document has other sections: what is written can't stay, if the user agrees. Answers whether the content is kept or
 * goes, and nothing when the type stays as it was.
 */
export async function askForType(editor: EditorMulti, from: string | undefined, to: string): Promise<'kept' | 'goes' | undefined> {
  if (editor.isEmpty() || (from !== ACCOUNTING && to !== ACCOUNTING)) return 'kept';
  return (await simpleConfirmDialog(QUESTION)) ? 'goes' : undefined;
}

/** The types as rows of a menu. */
export const typeRows = (
  choose: (type: string) => void,
  offered: readonly (readonly [string, HrTypeInfo])[] = Object.entries(types),
): readonly DropdownItem[] =>
  offered.map(([type, { icon, title }]) => ({
    label: typeof title === 'function' ? title(0) : title,
    icon,
    callback: () => choose(type),
  }));
