import { foldText } from 'shared/search-text';
import { htmlToText } from '../clean-html.ts';
import type { EditorMultiCtl } from '../editor-multi.ts';
import { CaretList } from './caret-list.ts';
import { pasteText } from './clipboard.ts';
import { codeOf, isField, selectedField } from './entry-dom.ts';

/** A text that the user keeps for a field of a kind of section. */
export interface SavedText {
  readonly _id?: string;
  readonly section: string;
  readonly field: string;
  readonly query: string;
  readonly text: string;
}

interface TextStore {
  getItems(section: string, field: string): Promise<readonly SavedText[]>;
  setItem(item: SavedText): Promise<unknown>;
  removeItem(item: SavedText | string): Promise<unknown>;
}

const storeOf = (editor: EditorMultiCtl) => editor.getAppData('textsRepo')() as TextStore | null | undefined;

/** The kind of section and the field that the caret is in. */
function placeOf(editor: EditorMultiCtl): Pick<SavedText, 'section' | 'field'> | undefined {
  const { _currentSection: section } = editor;
  const field = editor.getContext();
  return section && isField(field) ? { section: codeOf(section), field: field.dataset.name ?? '' } : undefined;
}

/** Keeps the selected text for the field that it stands in. */
export async function saveTextToRepo(editor: EditorMultiCtl): Promise<unknown> {
  const store = storeOf(editor);
  const place = placeOf(editor);
  if (!store || !place || !selectedField() || !editor.getSelectedText()) return false;
  return store.setItem({ ...place, query: '*', text: editor.getSelectedHtml() });
}

const LONGEST = 50;
const shorten = (text: string): string => (text.length > LONGEST ? `${text.slice(0, LONGEST - 3)}...` : text);

/** The texts that the user keeps for the field under the caret. */
export class SavedTextList extends CaretList<SavedText> {
  constructor(editor: EditorMultiCtl) {
    super(editor, { name: 'texts', mode: 'filter', cssClass: 'texts-dropdown', searchBox: true, showEmptyDropdown: true });
    // The word at the caret has nothing to do with them. Without a text to look for all are there, the first one at hand.
    this.itemSearch = (typed, items, first) => ({
      indexes: first && typed ? [] : items.flatMap((item, index) => (item && foldText(item.key).includes(foldText(typed)) ? [index] : [])),
    });
    this.onSelect = ({ text }) => {
      this.close();
      pasteText(editor, text);
    };
    this.onDelete = (item) => {
      storeOf(editor)
        ?.removeItem(item)
        .catch((error: unknown) => console.error('the text can not be removed', error));
    };
  }

  async offer(): Promise<void> {
    const { editor } = this;
    const place = placeOf(editor);
    if (!place) return;
    const field = editor.getContext();
    const isSameEntry = editor.rememberEntry();
    const saved = (await storeOf(editor)?.getItems(place.section, place.field)) ?? [];
    if (!isSameEntry() || editor.getContext() !== field) return;
    this.setItems(saved.map((item) => ({ key: shorten(htmlToText(item.text)), value: item, options: { removable: true } })));
    this.openAtCaret();
  }
}
