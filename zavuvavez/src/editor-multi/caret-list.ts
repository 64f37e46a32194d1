import { matchesKey } from 'shared/keys';
import { foldText } from 'shared/search-text';
import { attempt } from '../attempt.ts';
import { Dropdown, type DropdownOptions } from '../dropdown.ts';
import type { SavedSelection } from '../editable.ts';
import type { EditorMultiCtl } from '../editor-multi.ts';
import type { TextIndex } from '../text-index.ts';
import { followCaret, selectPlaces } from './context.ts';
import { isField } from './entry-dom.ts';
import { takesTyping } from './typing.ts';

/**
 * A list that opens at the caret. One with a search box takes the typing and begins with the word at the caret, if that finds
 * anything. The word is selected: letters that are typed now are a search of their own. However the list closes, the caret is
 * back where it was.
 */
export class CaretList<T> extends Dropdown<T> {
  protected readonly editor: EditorMultiCtl;
  private place: { readonly field: HTMLElement; readonly selection: SavedSelection } | undefined;
  /** What the search began with and still goes on with. */
  private word = '';

  constructor(editor: EditorMultiCtl, options: DropdownOptions<T>) {
    super({ closeOnEsc: true, closeOnOutsideClick: true, advancedPositionCalculation: true, adjustExactPosition: 25, ...options });
    this.editor = editor;
    this.onOpen = () => editor.takeDropdown(this);
    this.keyHandler = (event) => this.takesKey(event);
  }

  /** Answers whether it has opened: there may be nothing to offer. */
  openAtCaret(): boolean {
    const { editor } = this;
    const field = editor.getContext();
    if (this.isOpen() || !isField(field)) return false;
    this.place = { field, selection: editor._saveSelection(field) };
    // What stands in other fields than texts, or in a locked one, was not typed to find something.
    const isTyped = field.classList.contains('FieldHtml') && takesTyping(editor, field);
    const word = this.searchBox && isTyped ? editor.selectCurrentWord(field, true) : '';
    this.word = word && this.itemSearch?.(word, this.items, true).indexes?.length ? word : '';
    this.setSearchString(this.word);
    this.open(field, editor.getCaretPositionOnScreen());
    const { $searchBox: box } = this;
    box?.select();
    box?.addEventListener('beforeinput', () => {
      if (box.selectionStart === 0 && box.selectionEnd === box.value.length) this.word = '';
    });
    return this.isOpen();
  }

  override close(): void {
    const { editor, place, $searchBox } = this;
    const hadFocus = $searchBox !== undefined && document.activeElement === $searchBox;
    super.close();
    if (editor._dropdownOpened === this) editor._dropdownOpened = false;
    if (!hadFocus || !place || !editor.elEdit.contains(place.field)) return;
    selectPlaces(editor, [place.field, 0]);
    editor._restoreSelection(place.field, place.selection);
    followCaret(editor, { quietly: true });
  }

  /** Closes the list. The word at the caret is selected if it was what the list was searched by: the choice takes its place. */
  closeAtWord(): boolean {
    const { editor, word, $searchBox } = this;
    const isSearched = word !== '' && $searchBox?.value.startsWith(word);
    this.close();
    const field = editor.getContext();
    return Boolean(isSearched && isField(field) && editor.selectCurrentWord(field));
  }

  /** Sees every key before the list. Tab would lead out of the entry. */
  protected takesKey(event: KeyboardEvent): boolean {
    if (!matchesKey('tab', event) && !matchesKey('shift+tab', event)) return false;
    event.preventDefault();
    this.close();
    return true;
  }
}

/** Finds the items of a list by the beginnings of words that stand together in one field of an index. */
export const searchIn =
  <T>(index: () => Pick<TextIndex, 'searchFields'>, idOf: (value: T) => string): NonNullable<Dropdown<T>['itemSearch']> =>
  (text, items) => {
    const found = attempt(() => index().searchFields(text), new Set<string>());
    return { text: foldText(text), indexes: items.flatMap((item, place) => (item && found.has(idOf(item.value)) ? [place] : [])) };
  };
