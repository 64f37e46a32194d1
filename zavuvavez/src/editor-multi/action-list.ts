import { raise } from '../editor.ts';
import type { EditorMultiCtl } from '../editor-multi.ts';
import type { SectionAction } from '../sections.ts';
import { parseValue } from '../values.ts';
import { CaretList } from './caret-list.ts';

/** What the type of the current section offers to do with it. */
export class ActionList extends CaretList<SectionAction> {
  constructor(editor: EditorMultiCtl) {
    super(editor, { name: 'actions', itemSearch: () => ({ indexes: [0] }) });
    this.onSelect = (action) => this.choose(action);
  }

  offer(): boolean {
    const section = this.editor.getCurrentSection();
    const actions = (section && this.editor.typeOf(section)?.getActions(section)) ?? [];
    this.setItems(actions.map((action) => ({ key: action.label, value: action })));
    return this.openAtCaret();
  }

  private choose(action: SectionAction): void {
    const { editor } = this;
    this.close();
    const node = editor.getCurrentSection();
    const section = node && editor.typeOf(node);
    if (!node || !section) return;
    const context = { section, node, action, data: parseValue(node) };
    editor.asOneStep(() => action.callback?.(context));
    if (action.event) raise(editor, 'execute-section-action', context);
  }
}
