import type { SectionValues } from 'shared/entry-json';
import { raise } from '../editor.ts';
import type { Field } from '../field.ts';
import { parseValue } from '../values.ts';

/**
 * Some values are edited in a dialog of the application. Until it answers, the caret may have gone to another section of the
 * same type, or another entry may be open: the answer belongs to the element that it was asked for, or to nobody.
 */
const asking = new WeakMap<Field, HTMLElement>();

/** The values of the section that holds the field's element. */
export function sectionDataOf({ node }: Field): SectionValues {
  const section = node?.closest('section');
  return section ? parseValue(section) : {};
}

export function askHost(field: Field, event: string, detail: unknown): void {
  rememberAsking(field);
  raise(field.editor, event, detail);
}
export function rememberAsking(field: Field): void {
  if (field.node) asking.set(field, field.node);
}

/** Works on the element that the host was asked for, if it is still there. */
export function forAskedElement(field: Field, run: (node: HTMLElement) => void): void {
  const node = asking.get(field) ?? field.node;
  if (node && field.editor?.elEdit.contains(node)) field._withNode(node, () => run(node));
}

/** The same for an answer that ends the field's editing. */
export function takeAnswer(field: Field, run: (node: HTMLElement) => void): void {
  field.closeEditor();
  forAskedElement(field, run);
}
