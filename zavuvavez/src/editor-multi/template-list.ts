import hotkeyMap from 'shared/hotkeyMap';
import { matchesKey } from 'shared/keys';
import { foldText } from 'shared/search-text';
import type { DropdownItem } from '../dropdown.ts';
import type { EditorMultiCtl } from '../editor-multi.ts';
import { FieldHtml } from '../fields/html.ts';
import { FieldSearchTemplate } from '../fields/search.ts';
import type { TextIndex } from '../text-index.ts';
import { writeInner } from '../write-html.ts';
import { CaretList, searchIn } from './caret-list.ts';
import { isField } from './entry-dom.ts';
import { insertTemplate, insertTemplateAsText, type TakeTyped, type TemplateEntry, templateStore, typeInto } from './templates.ts';

/** A template's id, the search for one, or the word that they are still on their way. */
type Choice = string | FieldSearchTemplate | true;

/** For whom the templates were chosen, and which of their versions. */
interface Source {
  readonly patient: unknown;
  readonly version: unknown;
}

interface Reading extends Source {
  readonly rows: Promise<readonly TemplateEntry[]>;
}

const entryOf = ({ id, doc: { title, source, shortcut, tags } }: TemplateEntry): TemplateEntry => ({
  id,
  doc: { title, source, shortcut, tags },
});

const noTexts: Pick<TextIndex, 'searchFields'> = { searchFields: () => new Set() };

/** The practice's templates, found by their shortcuts and by words of their titles. */
export class TemplateList extends CaretList<Choice> {
  /** Those offered for a patient, until he or the templates change. */
  private known: (Source & { readonly templates: readonly TemplateEntry[] }) | undefined;
  private reading: Reading | undefined;
  private shortcuts: ReadonlySet<string> = new Set();

  constructor(editor: EditorMultiCtl) {
    super(editor, { name: 'templates', mode: 'filter', searchBox: true });
    const find = searchIn<Choice>(
      () => (editor.getAppData('templateIndex')() as Pick<TextIndex, 'searchFields'> | null | undefined) ?? noTexts,
      (value) => (typeof value === 'string' ? value : ''),
    );
    this.itemSearch = (typed, items, first) => {
      const { text = '', ...found } = find(typed, items, first);
      // Of "kt1" and "kt10" the one that was typed whole comes first.
      return { ...found, text: this.shortcuts.has(text) ? `${text}:` : text };
    };
    this.onSelect = (value, event) => this.choose(value, event instanceof MouseEvent && event.shiftKey);
  }

  /** The templates for the open patient, if they have been read. */
  get ready(): readonly TemplateEntry[] | undefined {
    return this.isPresent(this.known) ? this.known?.templates : undefined;
  }

  /** Reads the templates whose conditions the open patient meets, once for each patient and version. Nothing while they are still coming in. */
  async read(): Promise<readonly TemplateEntry[] | undefined> {
    const { ready } = this;
    const store = templateStore(this.editor);
    if (ready || !store?.isRemoteSyncCompleted()) return ready;
    const source = this.source();
    const reading: Reading = (this.isPresent(this.reading) && this.reading) || { ...source, rows: store.findAll(true) };
    this.reading = reading;
    try {
      const rows = await reading.rows;
      if (source.patient === this.source().patient) {
        this.known = { ...source, templates: rows.map(entryOf) };
        return this.known.templates;
      }
    } finally {
      if (this.reading === reading) this.reading = undefined;
    }
    return this.ready;
  }

  private source(): Source {
    const patient = this.editor.getAppData('currentPatient')() as { readonly id?: unknown } | null | undefined;
    return { patient: patient?.id, version: templateStore(this.editor)?.version?.() };
  }

  private isPresent(read: Source | undefined): read is Source {
    const { patient, version } = this.source();
    return read !== undefined && read.patient === patient && read.version === version;
  }

  offer(): void {
    const { editor, ready } = this;
    if (editor.options.disableInsertSection || !templateStore(editor)) return;
    this.setItems(this.itemsOf(ready));
    if (!this.openAtCaret() || ready) return;
    const isSameEntry = editor.rememberEntry();
    this.read().then(
      (templates) => {
        if (!templates || !this.isOpen() || !isSameEntry()) return;
        const typed = this.$searchBox?.value;
        this.close();
        this.setItems(this.itemsOf(templates));
        this.openAtCaret();
        if (typed && this.$searchBox) this.$searchBox.value = typed;
      },
      (error: unknown) => console.error('the templates can not be read', error),
    );
  }

  private itemsOf(templates: readonly TemplateEntry[] | undefined): readonly DropdownItem<Choice>[] {
    if (!templates) return [{ key: 'Počkajte kým sa vzory synchronizujú', value: true }];
    const titleOf = ({ doc }: TemplateEntry) => (doc.title ?? '').toLowerCase();
    const offered = templates
      .filter(({ doc }) => doc.shortcut)
      .sort((one, other) => (titleOf(one) < titleOf(other) ? -1 : Number(titleOf(one) > titleOf(other))));
    this.shortcuts = new Set(offered.map(({ doc }) => foldText(doc.shortcut ?? '')));
    return [
      { key: 'hľadanie vzoru', value: new FieldSearchTemplate('id') },
      ...offered.map(({ id, doc }) => ({ key: `${doc.shortcut}: ${doc.title ?? ''}`, value: id })),
    ];
  }

  protected override takesKey(event: KeyboardEvent): boolean {
    const value = this.getItem();
    if (typeof value !== 'string' || !matchesKey(hotkeyMap.insertTemplateAsText, event)) return super.takesKey(event);
    event.preventDefault();
    this.choose(value, true);
    return true;
  }

  private choose(value: Choice, asText: boolean): void {
    const { editor } = this;
    const takeTyped = this.closeAtWord() ? takeSelected(editor, asText) : undefined;
    getSelection()?.collapseToEnd();
    if (value === true) return;
    if (typeof value !== 'string') this.search(value);
    else if (asText) void insertTemplateAsText(editor, value, true, takeTyped);
    else void typeInto(editor, insertTemplate(editor, value, undefined, undefined, takeTyped));
  }

  /** The application searches all templates, those without a shortcut too, and tells the field which was chosen. */
  private search(field: FieldSearchTemplate): void {
    const { editor } = this;
    const element = editor.getContext();
    if (!isField(element)) return;
    field.setEditor(editor).node = element;
    field.parent = editor.getParentSectionObj(element);
    field._initialValue = writeInner(element);
    void field._openCustomEditor();
  }
}

/** For the word that is selected now: takes it out of the text once the template is there, unless it was changed meanwhile. */
function takeSelected(editor: EditorMultiCtl, anywhere: boolean): TakeTyped | undefined {
  const element = editor.getContext();
  const field = editor.getCurrentField();
  if (!isField(element) || !(field instanceof FieldHtml) || !(anywhere || field._takesShortcuts())) return undefined;
  const place = editor._saveSelection(element);
  const word = getSelection()?.toString();
  return () => {
    if (!editor.elEdit.contains(element)) return false;
    const caret = editor.getContext() === element ? editor._saveSelection(element) : undefined;
    editor._restoreSelection(element, place);
    const isThere = getSelection()?.toString() === word;
    if (isThere) editor.pasteHtmlAtCaret('');
    else if (caret) editor._restoreSelection(element, caret);
    return isThere;
  };
}
