import { hrTypes } from 'shared/cs/entries';
import { formatDate } from 'shared/dates';
import type { DekurzJSON, DekurzSectionRecord } from 'shared/entry-json';
import type { HrDocument } from 'shared/records';
import { carry, carryEntry } from '../carry.ts';
import { JSONToSectionsArray } from '../data.ts';
import type { EditorMultiCtl } from '../editor-multi.ts';
import type { FieldAction } from '../field.ts';
import { FieldSearch, type SearchItem } from '../fields/search.ts';
import { CaretList } from './caret-list.ts';
import { pasteText } from './clipboard.ts';
import { isField, sectionOf } from './entry-dom.ts';
import { journeyTo } from './journey.ts';
import { mayWrite } from './typing.ts';

type Snippet = (editor: EditorMultiCtl, field: HTMLElement) => void;

/** Texts that the program writes: the time, the day, and what the patient's earlier entries hold. */
export class SnippetList extends CaretList<Snippet> {
  constructor(editor: EditorMultiCtl) {
    super(editor, { name: 'snippets', itemSearch: () => ({ indexes: [0] }) });
    this.setItems({
      'obsah existujuceho dekurzu': insertEarlierEntry,
      'laboratorne vysledky ako text': insertLabResults,
      'vlož presný čas': () => pasteText(editor, formatDate(new Date(), 'HH:mm')),
      'vlož dnešný dátum': () => pasteText(editor, formatDate(new Date(), 'DD.MM.YYYY')),
    });
    this.onSelect = (write) => {
      this.close();
      const field = editor.getContext();
      if (isField(field)) write(editor, field);
    };
  }

  offer(): boolean {
    return !this.editor.options.disableHistorySearch && this.openAtCaret();
  }
}

/** A result of the search in the patient's entries. */
interface EarlierItem extends SearchItem {
  readonly getDekurz?: () => DekurzJSON | undefined;
}

/** Searches the patient's earlier entries in a field's name, without being a field of the entry. */
class HistorySearch extends FieldSearch {
  private readonly take: (items: readonly EarlierItem[]) => void;
  private readonly element: HTMLElement;

  constructor(editor: EditorMultiCtl, element: HTMLElement, type: string, filter: string, take: (items: readonly EarlierItem[]) => void) {
    super('', '', '', [type], filter);
    this.setEditor(editor);
    this.element = this.node = element;
    this.take = take;
  }

  override searchSelect(item: SearchItem | undefined): void {
    this.takeAll(item ? [item] : []);
  }

  override async executeAction(request: FieldAction): Promise<unknown> {
    if (request.action !== 'insert_as_text') return super.executeAction(request);
    this.takeAll(Array.isArray(request.items) ? request.items : []);
    return undefined;
  }

  /** What comes when another entry is open by then is nobody's. */
  private takeAll(items: readonly SearchItem[]): void {
    const { editor, element } = this;
    if (!editor?.elEdit.contains(element)) return;
    editor.focusEditable(element);
    const accepted = items.filter((item) => this.isResultTypeValid(item));
    if (accepted.length > 0) this.take(accepted);
  }
}

function insertEarlierEntry(editor: EditorMultiCtl, field: HTMLElement): void {
  const insert = async ([item]: readonly EarlierItem[]) => {
    const data = item?.getDekurz?.();
    if (!data) return;
    const isSameEntry = editor.rememberEntry();
    const { time, type, summary } = (item?.payloadSlim?.props ?? {}) as Partial<Pick<HrDocument, 'time' | 'type' | 'summary'>>;
    try {
      const journey = { ...journeyTo(editor, time), isOffer: type === hrTypes.promotion };
      const records = JSONToSectionsArray(carryEntry(data, 'visit', journey));
      await editor.insertSectionsFromHistory(records, undefined, sectionOf(field), { isVisit: true });
      if (records.length > 0 && isSameEntry()) editor._fireEvent('multi-editor:template-inserted', { summary });
    } catch (error) {
      console.error('the earlier entry can not be inserted', error);
    }
  };
  new HistorySearch(editor, field, 'zz_session', '@zz t=d ', (items) => void insert(items)).executeAction({
    action: 'search',
    query: '@zz t=d ',
  });
}

type FindResults = (
  block: DekurzSectionRecord,
  data: DekurzJSON,
  entry: unknown,
  gatherOthers: boolean,
  includeBlocks: boolean,
) => readonly DekurzSectionRecord[];

interface Chosen {
  readonly section?: DekurzSectionRecord;
  readonly storeKey?: unknown;
  readonly time?: string;
}

function insertLabResults(editor: EditorMultiCtl, field: HTMLElement): void {
  const filter = `@zz t=s s=${['b-lv', 'lv'].map((code) => editor.sectionCodeToShortcut(code)).join(',')} `;
  const search = new HistorySearch(editor, field, 'zz_section', filter, (items) => {
    const { findLvsForBlv: find } = (editor.getAppData('editorHelpers')() ?? {}) as { readonly findLvsForBlv?: FindResults };
    const chosen = items.flatMap((item) => {
      const { section, storeKey, time } = (item.payloadSlim?.props ?? {}) as Chosen;
      const data = item.getDekurz?.();
      return section && data ? [{ section, storeKey, time, data }] : [];
    });
    const sections = chosen.flatMap(({ section, storeKey, time, data }) => {
      if (section.props.type === 'b-lv') return find?.(section, data, storeKey, chosen.length === 1, true) ?? [];
      // One that somebody has typed belongs to no block, and tells its day by itself.
      return carry([section], 'section', journeyTo(editor, time)).map((result) => ({ ...result, _parentBlv: undefined }));
    });
    const ofType = (type: string) => sections.filter(({ props }) => props.type === type);
    const text = editor.dekurzToText({ 'b-lv': ofType('b-lv'), lv: ofType('lv') });
    if (!text || !mayWrite(editor, field)) return;
    editor.setCaretAtEnd(field);
    editor.pasteHtmlAtCaret(text, true);
  }).setSearchContext('labvys-as-text');
  search.executeAction({ action: 'search', query: filter });
}
