import { matchesKey, pressKind } from 'shared/keys';
import hotkeyMap from '#configs/hotkeyMap';
import { actionDropdownActive } from '#resources/components/action-dropdown';

const PAGE = 5;
const TYPING_ENDS = 800;

/** Where each action leads from the member at `index`, the last being `last`. Below 0 and behind the last is beyond the ends. */
const moves = {
  next: (index: number) => index + 1,
  prev: (index: number) => index - 1,
  first: () => 0,
  last: (_index: number, last: number) => last,
  pageUp: (index: number) => (index > 0 ? Math.max(index - PAGE, 0) : -PAGE),
  pageDown: (index: number, last: number) => (index < last ? Math.min(index + PAGE, last) : last + 1),
} as const;

export interface FocusGroupOptions {
  /** Key combinations; without one an action has none. */
  readonly keybindings?: { readonly [action in keyof typeof moves]?: string };
  /** From one end on to the other. */
  readonly wrap?: boolean;
  /** Typed letters lead to the first member that begins with them. */
  readonly stringSearch?: boolean;
}

const searchText = (node: HTMLElement) => (node.dataset.focusGroupText ?? node.textContent ?? '').replace(/[^a-z\d]/gi, '').toLowerCase();

/**
 * Lets keys move the focus within a list. The group sees a key before the member that has the focus, and knows its members as they
 * were given: a list that is drawn anew needs a new group.
 */
export class FocusGroup {
  /** The member that was focused last by this group or by its owner. */
  focusedIndex: number | null = null;
  readonly #members: readonly HTMLElement[];
  readonly #options: FocusGroupOptions;
  #typed = '';
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(members: readonly HTMLElement[], options: FocusGroupOptions = {}) {
    this.#members = members;
    this.#options = { keybindings: { next: hotkeyMap.focusNext, prev: hotkeyMap.focusPrev }, ...options };
  }

  /** Answers the function that ends it. */
  activate(): () => void {
    document.addEventListener('keydown', this.#onKey, { capture: true });
    return () => {
      document.removeEventListener('keydown', this.#onKey, { capture: true });
      clearTimeout(this.#timer);
    };
  }

  focusNodeAtIndex(index: number): void {
    this.focusedIndex = index;
    this.#focus(this.#members[index]);
  }

  #focus(node: HTMLElement | undefined): void {
    node?.focus();
    if (node instanceof HTMLInputElement) node.select();
  }

  readonly #onKey = (event: KeyboardEvent): void => {
    const index = this.#members.indexOf(document.activeElement as HTMLElement);
    if (index < 0 || actionDropdownActive()) return;
    const { keybindings = {}, stringSearch } = this.#options;
    const action = (Object.keys(moves) as (keyof typeof moves)[]).find((name) => {
      const keys = keybindings[name];
      return keys !== undefined && matchesKey(keys, event);
    });
    if (action) {
      event.preventDefault();
      this.focusNodeAtIndex(this.#target(moves[action](index, this.#members.length - 1), index));
    } else if (stringSearch) this.#type(event);
  };

  #target(wanted: number, index: number): number {
    const { length } = this.#members;
    if (wanted >= 0 && wanted < length) return wanted;
    if (!this.#options.wrap) return index;
    return wanted < 0 ? Math.max(length + wanted, 0) : 0;
  }

  #type(event: KeyboardEvent): void {
    const { key } = event;
    if (pressKind(event) !== 'text') return;
    // Letters with accents, and blanks or digits behind a letter, find nothing, but belong to it: they must not press the member.
    if (/^\p{L}$/u.test(key) || this.#typed) event.preventDefault();
    if (!/^[a-z]$/i.test(key)) return;
    this.#typed += key.toLowerCase();
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => {
      this.#typed = '';
    }, TYPING_ENDS);
    this.#focus(this.#members.find((node) => searchText(node).startsWith(this.#typed)));
  }
}
