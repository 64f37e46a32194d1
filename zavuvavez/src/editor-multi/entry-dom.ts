import type { EditorMultiCtl } from '../editor-multi.ts';

/** How an entry lies in its element: sections, and in them field elements among labels and icons. */

const FIELD = 'div[data-name]';

const closest = (node: Node | null | undefined, selector: string): HTMLElement | undefined => {
  const element = node instanceof Element ? node : node?.parentElement;
  return element?.closest<HTMLElement>(selector) ?? undefined;
};
/** The field element that holds a place, however deep in its text. */
export const fieldOf = (node: Node | null | undefined): HTMLElement | undefined => closest(node, FIELD);
/** The field that holds the whole selection, if one does. */
export function selectedField(): HTMLElement | undefined {
  const { anchorNode, focusNode } = getSelection() ?? {};
  const field = fieldOf(anchorNode);
  return field === fieldOf(focusNode) ? field : undefined;
}
export const isField = (element: Element | false | undefined): element is HTMLElement => (element ? element.matches(FIELD) : false);
export const sectionOf = (node: Node | null | undefined): HTMLElement | undefined => closest(node, 'section');

export const sectionsOf = (editor: EditorMultiCtl): HTMLElement[] =>
  ([...editor.elEdit.children] as HTMLElement[]).filter(({ localName }) => localName === 'section');

export const codeOf = (section: Element): string => section.getAttribute('data-type') ?? '';

/** Members of a collapsed group aren't shown, nor what only travels along. */
export const isShown = (section: Element): boolean => !section.classList.contains('hidden');

/** The entry's own data, or a section whose type this editor lacks. They leave with the entry as they came. */
export const isCarried = (editor: EditorMultiCtl, section: Element): boolean =>
  codeOf(section) === '_' || (section.hasAttribute('data-kept') && !editor.typeOf(section));

type Side = 'nextElementSibling' | 'previousElementSibling';
function shownBeside(section: Element | undefined, side: Side): HTMLElement | undefined {
  let beside = section?.[side];
  while (beside && !isShown(beside)) beside = beside[side];
  return (beside ?? undefined) as HTMLElement | undefined;
}
export const nextShown = (section: Element | undefined): HTMLElement | undefined => shownBeside(section, 'nextElementSibling');
export const previousShown = (section: Element | undefined): HTMLElement | undefined => shownBeside(section, 'previousElementSibling');

export const fieldElements = (section: Element): HTMLElement[] => [...section.querySelectorAll<HTMLElement>(FIELD)];
export const visibleFields = (section: Element): HTMLElement[] => fieldElements(section).filter((field) => field.checkVisibility());

/** Where the caret goes: the visible fields, but for those of lesser weight while they are empty. */
export const editablesOf = (section: Element): HTMLElement[] =>
  visibleFields(section).filter((field) => !field.classList.contains('minor') || field.textContent);

/** What was written in a section. Its labels and icons come and go on their own. */
export const writtenIn = (section: Element): string => {
  const texts = fieldElements(section).map(({ textContent }) => textContent);
  return [section.getAttribute('data-priority'), section.getAttribute('data-comment'), ...texts].join('\n');
};

/** A section that holds nothing, or only the mark by which something was asked for in it, gives up its place. */
export const givesWay = (section: Element, marks: readonly string[]): boolean =>
  ['', ...marks].includes((section.textContent ?? '').trim());

/** Free text without a word in it. */
export const isBlankText = (section: Element): boolean =>
  codeOf(section) === 't' && !fieldElements(section).some(({ textContent }) => textContent?.trim());
