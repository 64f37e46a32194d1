import './find-in-page.css';
import { matchesKey } from 'shared/keys';
import { foldText } from 'shared/search-text';
import hotkeyMap from '#configs/hotkeyMap';
import { rememberFocus } from '#services/dialogs';

// Finds a text on the page that is shown: in the history, in the entry, in messages. Nothing on the page is changed for it.

/** A text that has such parts goes on in them; every other element begins one of its own. */
const FORMATS = 'b, i, u, s, strong, em, sub, sup, small, mark, font, a';
/** Icons are drawn from words that nobody sees. */
const UNREAD = '.icon, [aria-hidden="true"]';
/** More than anybody looks through; a single letter would mark the whole page. */
const MOST = 1000;

/** Folded letter by letter, so that a place in it is the same place in the text. */
function foldInPlace(text: string): string {
  const folded = foldText(text);
  return (folded.length === text.length ? folded : text.toLowerCase()).replace(/\s/g, ' ');
}

function ownerOf({ parentElement }: Text): Element | null {
  let owner = parentElement;
  while (owner?.matches(FORMATS)) owner = owner.parentElement;
  return owner;
}

/** The texts of an area in their order, each with the nodes that it consists of. */
function* textsOf(area: Element): Generator<readonly Text[]> {
  const isPart = (node: Node) => (node instanceof Text || node.nodeName === 'BR' ? NodeFilter.FILTER_ACCEPT : NodeFilter.FILTER_SKIP);
  const walker = document.createTreeWalker(area, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT, isPart);
  let owner: Element | null = null;
  let nodes: Text[] = [];
  while (walker.nextNode()) {
    const node = walker.currentNode;
    const next = node instanceof Text ? ownerOf(node) : null;
    if (next !== owner && nodes.length > 0) {
      yield nodes;
      nodes = [];
    }
    owner = next;
    if (node instanceof Text) nodes.push(node);
  }
  if (nodes.length > 0) yield nodes;
}

/** The place in the node that holds the letter with this number. */
function placeIn(nodes: readonly Text[], letter: number): [node: Text, offset: number] {
  let left = letter;
  for (const node of nodes) {
    if (left < node.length) return [node, left];
    left -= node.length;
  }
  throw new RangeError('the text is shorter');
}

/** Where the area shows the text, whatever its case and accents. */
export function findText(area: Element, text: string): readonly Range[] {
  const wanted = foldInPlace(text);
  const found: Range[] = [];
  if (!wanted.trim()) return found;
  for (const nodes of textsOf(area)) {
    const whole = foldInPlace(nodes.map(({ data }) => data).join(''));
    let at = whole.indexOf(wanted);
    const owner = nodes[0]?.parentElement;
    if (at < 0 || !owner?.checkVisibility({ visibilityProperty: true }) || owner.closest(UNREAD)) continue;
    for (; at >= 0; at = whole.indexOf(wanted, at + wanted.length)) {
      const range = new Range();
      range.setStart(...placeIn(nodes, at));
      const [last, offset] = placeIn(nodes, at + wanted.length - 1);
      range.setEnd(last, offset + 1);
      found.push(range);
      if (found.length === MOST) return found;
    }
  }
  return found;
}

/** Scrolls what holds the place until it is in the middle, unless it can be seen already. */
function reveal(range: Range): void {
  let scroller = range.startContainer.parentElement;
  while (scroller && (scroller.scrollHeight <= scroller.clientHeight || !/auto|scroll/.test(getComputedStyle(scroller).overflowY))) {
    scroller = scroller.parentElement;
  }
  if (!scroller) return;
  const { top, bottom } = range.getBoundingClientRect();
  const frame = scroller.getBoundingClientRect();
  if (top < frame.top || bottom > frame.bottom) scroller.scrollTop += top - (frame.top + frame.bottom) / 2;
}

class FindInPage {
  readonly #box = document.createElement('search');
  readonly #input = document.createElement('input');
  readonly #count = document.createElement('span');
  #current: Range | undefined;
  #returnFocus = () => {};

  constructor() {
    this.#box.className = 'find-in-page';
    this.#input.setAttribute('aria-label', 'Hľadať na stránke');
    this.#input.placeholder = 'Hľadať na stránke';
    this.#input.addEventListener('input', () => this.#look());
    this.#count.role = 'status';
    this.#box.append(
      this.#input,
      this.#count,
      this.#button('keyboard_arrow_up', 'Predchádzajúci výskyt', () => this.#look(-1)),
      this.#button('keyboard_arrow_down', 'Ďalší výskyt', () => this.#look(1)),
      this.#button('close', 'Zavrieť', () => this.#close()),
    );
    this.#box.addEventListener('keydown', (event) => this.#onKey(event));
  }

  #button(icon: string, label: string, run: () => void): HTMLButtonElement {
    const button = document.createElement('button');
    Object.assign(button, { type: 'button', className: 'icon', textContent: icon, title: label, ariaLabel: label });
    button.addEventListener('click', run);
    return button;
  }

  open(): void {
    if (!this.#box.isConnected) {
      this.#returnFocus = rememberFocus();
      document.body.append(this.#box);
    }
    this.#input.focus();
    this.#input.select();
    this.#look();
  }

  #close(): void {
    this.#box.remove();
    this.#current = undefined;
    CSS.highlights.delete('found');
    CSS.highlights.delete('found-current');
    this.#returnFocus();
  }

  #onKey(event: KeyboardEvent): void {
    const isInField = event.target === this.#input;
    if (matchesKey(hotkeyMap.dialogClose, event)) this.#close();
    else if (isInField && event.key === 'Enter') this.#look(event.shiftKey ? -1 : 1);
    else return;
    event.preventDefault();
    event.stopPropagation();
  }

  /** Marks what the page holds now, and shows the next one (1), the one before (-1), or while the text is typed the same again. */
  #look(step: -1 | 0 | 1 = 0): void {
    const found = findText(document.querySelector('main') ?? document.body, this.#input.value);
    const last = this.#current?.startContainer.isConnected ? this.#current : undefined;
    const sideOf = (range: Range) => (last ? range.compareBoundaryPoints(Range.START_TO_START, last) : 1);
    this.#current =
      step < 0
        ? (found.findLast((range) => sideOf(range) < 0) ?? found.at(-1))
        : (found.find((range) => sideOf(range) >= step) ?? found[0]);
    const current = new Highlight(...(this.#current ? [this.#current] : []));
    current.priority = 1;
    CSS.highlights.set('found', new Highlight(...found)).set('found-current', current);
    const number = this.#current ? found.indexOf(this.#current) + 1 : 0;
    this.#count.textContent = this.#input.value.trim() && `${number}/${found.length}${found.length === MOST ? '+' : ''}`;
    if (this.#current) reveal(this.#current);
  }
}

let box: FindInPage | undefined;

/** Opens the box, or goes back to it. */
export function findInPage(): void {
  box ??= new FindInPage();
  box.open();
}
