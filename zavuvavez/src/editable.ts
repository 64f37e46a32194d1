/** Places within an element, counted in characters and line breaks from its start. */
export interface SavedSelection {
  readonly start: number;
  readonly end: number;
}

/**
 * One editable element of a page: its caret, its selection and the events by which it tells its host of them. What the
 * element holds is the value; there is no model beside it.
 */
export class EditableCtl {
  readonly el: HTMLElement;
  readonly elEdit: HTMLElement;
  /** Where the host listens. */
  _parentNode: HTMLElement | undefined;

  constructor(el: HTMLElement) {
    const editable = el.querySelector<HTMLElement>('[contenteditable]');
    if (!editable) throw new Error('The host element holds no editable element');
    this.el = el;
    this.elEdit = editable;
  }

  setParentNode(node: HTMLElement): void {
    this._parentNode = node;
  }

  /** Tells the host, and nobody around it. The listeners have run when this returns. */
  _fireEvent(name: string, detail?: unknown): void {
    (this._parentNode ?? this.elEdit).dispatchEvent(new CustomEvent(name, { detail }));
  }

  blur(): void {
    const { activeElement } = document;
    if (activeElement instanceof HTMLElement && this.elEdit.contains(activeElement)) activeElement.blur();
    getSelection()?.removeAllRanges();
  }
  select(): void {
    getSelection()?.selectAllChildren(this.elEdit);
  }

  /** The selection. Without one there is no answer, and the caller has to know. */
  _range(): Range {
    const selection = getSelection();
    if (!selection?.rangeCount) throw new Error('The page has no selection');
    return selection.getRangeAt(0);
  }

  setCaretAtStart(node: Node = this.elEdit): void {
    const [inside, offset] = startOf(node);
    this._collapse(node, inside, offset);
  }
  setCaretAtEnd(node: Node = this.elEdit): void {
    // The break that ends a text begins no line.
    const { length } = node.childNodes;
    this._collapse(node, node, node.lastChild?.nodeName === 'BR' ? length - 1 : length);
  }
  private _collapse(within: Node, node: Node, offset: number): void {
    if (this.elEdit.contains(within)) getSelection()?.collapse(node, offset);
  }

  _saveSelection(root: Element): SavedSelection {
    const { startContainer, startOffset, endContainer, endOffset } = this._range();
    return { start: placesBefore(root, startContainer, startOffset), end: placesBefore(root, endContainer, endOffset) };
  }
  _restoreSelection(root: Element, { start, end }: SavedSelection): void {
    const range = document.createRange();
    range.setStart(...(placeAt(root, start) ?? [root, 0]));
    const last = placeAt(root, end);
    if (last) range.setEnd(...last);
    else range.collapse(true);
    selectRange(range);
  }

  /** The text before and after the end of the selection. */
  getTextAroundCaret(root: Element): { before: string; after: string } {
    const { endContainer, endOffset } = this._range();
    return { before: textBefore(root, endContainer, endOffset), after: textAfter(root, endContainer, endOffset) };
  }
  getTextAroundSelection(root: Element): { before: string; after: string } {
    const { startContainer, startOffset, endContainer, endOffset } = this._range();
    return { before: textBefore(root, startContainer, startOffset), after: textAfter(root, endContainer, endOffset) };
  }

  getSelectedHtml(): string {
    return this._selected().innerHTML;
  }
  /** The selected text without what is hidden. */
  getSelectedText(): string {
    const content = this._selected();
    for (const hidden of content.querySelectorAll('.hidden, .invisible')) hidden.remove();
    return content.textContent ?? '';
  }
  private _selected(): HTMLElement {
    const content = document.createElement('div');
    const selection = getSelection();
    for (let index = 0; index < (selection?.rangeCount ?? 0); index++) {
      if (selection && !selection.isCollapsed) content.append(selection.getRangeAt(index).cloneContents());
    }
    return content;
  }

  /** Selects the word at the caret, up to blanks or the ends of the line, or only tells it. */
  selectCurrentWord(root: Element, restore = false): string {
    const { endContainer, endOffset } = this._range();
    const range = wordAt(root, endContainer, endOffset);
    if (!restore) selectRange(range);
    return range.toString();
  }

  /** The place of the caret on the page, at its top or below it. */
  getCaretPositionOnScreen(below = false): { top: number; left: number } {
    const { top, left, height } = caretBox(this._range());
    return { top: top + scrollY + (below ? height : 0), left: left + scrollX };
  }
}

/** The first place in an element: in its text, if it begins with one. Beside the text letters may land before the element. */
export function startOf(node: Node): Position {
  let leaf = node;
  while (leaf.firstChild) leaf = leaf.firstChild;
  return [leaf.nodeType === Node.TEXT_NODE ? leaf : node, 0];
}

export function selectRange(range: Range): void {
  const selection = getSelection();
  selection?.removeAllRanges();
  selection?.addRange(range);
}

export type Position = readonly [node: Node, offset: number];
/** Selects from one position to another, which further selecting moves. */
export function selectBetween([from, fromOffset]: Position, [to, toOffset]: Position): void {
  getSelection()?.setBaseAndExtent(from, fromOffset, to, toOffset);
}

/** Where the caret is drawn. In an empty element it has no box of its own. */
export function caretBox(range: Range): DOMRect {
  const [box] = range.getClientRects();
  if (box) return box;
  const { startContainer, startOffset } = range;
  let beside = startContainer.childNodes[startOffset] ?? startContainer;
  // Nor has an empty text, as editing leaves them: what follows it stands in its place.
  while (beside instanceof Text && !beside.data && beside.nextSibling) beside = beside.nextSibling;
  if (beside instanceof Element) return beside.getBoundingClientRect();
  const text = document.createRange();
  text.selectNode(beside);
  return text.getClientRects()[0] ?? (beside.parentElement as Element).getBoundingClientRect();
}

const rangeTo = (root: Node, node: Node, offset: number): Range => {
  const range = document.createRange();
  range.setStart(root, 0);
  range.setEnd(node, offset);
  return range;
};
const textBefore = (root: Node, node: Node, offset: number): string => rangeTo(root, node, offset).toString();
function textAfter(root: Node, node: Node, offset: number): string {
  const range = document.createRange();
  range.selectNodeContents(root);
  range.setStart(node, offset);
  return range.toString();
}

/** Texts and line breaks of an element, in order. */
function* piecesOf(root: Node): Generator<Text | HTMLBRElement> {
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT);
  while (walker.nextNode()) {
    const { currentNode: node } = walker;
    if (node instanceof Text || node instanceof HTMLBRElement) yield node;
  }
}
const lengthOf = (piece: Text | HTMLBRElement): number => (piece instanceof Text ? piece.length : 1);

export function placesBefore(root: Node, node: Node, offset: number): number {
  const next = node instanceof Text ? node : node.childNodes[offset];
  const isBefore = (piece: Node) =>
    next
      ? piece !== next && !next.contains(piece) && !(next.compareDocumentPosition(piece) & Node.DOCUMENT_POSITION_FOLLOWING)
      : node.contains(piece) || Boolean(node.compareDocumentPosition(piece) & Node.DOCUMENT_POSITION_PRECEDING);
  let places = node instanceof Text ? offset : 0;
  for (const piece of piecesOf(root)) {
    if (!isBefore(piece)) break;
    places += lengthOf(piece);
  }
  return places;
}

/** The position after so many places; nothing when there are fewer. On the border of two texts it belongs to the earlier one. */
export function placeAt(root: Element, places: number): Position | undefined {
  let before = 0;
  let last: ChildNode | undefined;
  for (const piece of piecesOf(root)) {
    if (piece instanceof Text && places <= before + piece.length) return [piece, places - before];
    if (places === before) break;
    before += lengthOf(piece);
    last = piece;
  }
  if (places !== before) return undefined;
  const parent = last?.parentNode;
  return last && parent ? [parent, [...parent.childNodes].indexOf(last) + 1] : [root, 0];
}

/** The word around a position. A line break ends it like a blank. */
function wordAt(root: Node, node: Node, offset: number): Range {
  const range = document.createRange();
  range.setStart(node, offset);
  range.collapse(true);
  const pieces = [...piecesOf(root)];
  const isBefore = (piece: Node) => range.comparePoint(piece, 0) < 0 || piece === node;
  const before = pieces.filter(isBefore).reverse();
  const after = pieces.filter((piece) => piece === node || !isBefore(piece));
  for (const piece of before) {
    if (!(piece instanceof Text)) break;
    const text = piece === node ? piece.data.slice(0, offset) : piece.data;
    const start = text.search(/\S*$/);
    if (start < text.length) range.setStart(piece, start);
    if (start > 0) break;
  }
  for (const piece of after) {
    if (!(piece instanceof Text)) break;
    const from = piece === node ? offset : 0;
    const length = piece.data.slice(from).search(/\s|$/);
    if (length > 0) range.setEnd(piece, from + length);
    if (from + length < piece.length) break;
  }
  return range;
}
