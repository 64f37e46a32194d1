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

/** The element as it stands in the entry now: what came from elsewhere meanwhile has built the sections anew. */
function presentElement(field: Field, node: HTMLElement | undefined): HTMLElement | undefined {
  const { elEdit } = field.editor ?? {};
  if (!node || elEdit?.contains(node)) return node;
  const { xId, type } = node.closest('section')?.dataset ?? {};
  if (!xId || !type) return undefined;
  const section = [...(elEdit?.querySelectorAll('section') ?? [])].find(({ dataset }) => dataset.xId === xId && dataset.type === type);
  return field._elementIn(section);
}

/** Works on the element that the host was asked for, if it is still there. */
export function forAskedElement(field: Field, run: (node: HTMLElement) => void): void {
  const node = presentElement(field, asking.get(field) ?? field.node);
  if (node) field._withNode(node, () => run(node));
}

/** The same for an answer that ends the field's editing. */
export function takeAnswer(field: Field, run: (node: HTMLElement) => void): void {
  field.closeEditor();
  forAskedElement(field, run);
}
