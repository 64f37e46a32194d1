import { EditableCtl } from './editable.ts';
import type { AppDataProvider, EntryEditor, InsertPosition } from './editor.ts';
import type { EditorOptions, EditorServices } from './editor-multi/services.ts';
import type { Field } from './field.ts';
import type { Section } from './sections.ts';

/**
 * The editor of a whole entry: one editable element that holds its sections. The element is the entry; this class keeps
 * only what the element can't: where the caret stands, which ids are taken, what can be undone.
 *
 * Everything that others call is a method here. What a method does lies in `editor-multi/`, a module for each subject:
 *
 *   context       the section and field under the caret, focus, moving from field to field
 *   typing        letters, deletions and accents stay inside fields
 *   evaluation    rules, calculations, groups and labels after a change
 *   history       undo and redo
 *   operations    inserting, removing, moving, selecting sections
 *   insert-html   sections that come as markup: templates, history, clipboard
 *   events        what the editor listens to, and what it tells its host
 *   key-handler   keys: first the field, then the command
 *   section-list  the types on offer, their list, shortcuts, series of sections        (in work, with all below)
 *   templates, snippets, texts, clipboard, context-menu, editor-actions
 *
 * A function there takes the editor first. What a key runs is a `Command` (`editor-multi/command.ts`).
 */
export class EditorMultiCtl extends EditableCtl {
  readonly injected: EditorServices;
  readonly options: EditorOptions;

  /** Section code → section type, each with this editor as its own. */
  _sectionMap: Readonly<Record<string, Section>> = {};
  _sectionShortcutMap: ReadonlyMap<string, Section> = new Map();
  _sectionCodeToShortcutMap: Readonly<Record<string, string>> = {};

  constructor(el: HTMLElement, injected: EditorServices = {}, options: EditorOptions = {}) {
    super(el);
    this.injected = injected;
    this.options = options;
  }

  /**
   * For work that finishes late: taken when it starts, the function says later whether the same entry is still open. What
   * was made for one patient must not come into the record of the next.
   */
  declare rememberEntry: () => () => boolean;

  declare insertSection: (section: string | Section, position?: InsertPosition) => HTMLElement | undefined;
  declare insertHtml: EntryEditor['insertHtml'];
  declare getCurrentField: () => Field | undefined;
  declare getAppData: (name: string) => AppDataProvider;
}
