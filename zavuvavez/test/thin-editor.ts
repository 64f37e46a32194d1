import type { DekurzJSON } from 'shared/entry-json';
import hotkeyMap from 'shared/hotkeyMap';
import { matchesKey } from 'shared/keys';
import { dekurzToJSON, JSONToDekurz } from 'zavuvavez/data';
import type { AppDataProvider, EntryEditor } from 'zavuvavez/editor';
import type { Field } from 'zavuvavez/field';
import type { Section } from 'zavuvavez/sections';

/** The keys that a field is asked about first, as the entry editor does. */
const FIELD_KEYS = [
  'fieldEditor',
  'openCurrentValue',
  'textsDropdown',
  'saveTextToRepo',
  'editFieldExpr',
  'esc',
  'newLine',
  'next',
  'previous',
  'lockField',
  'toggleFieldError',
  'toggleFieldInfo',
  'toggleSectionInfo',
  'textBold',
  'textItalic',
  'textUnderline',
  'space',
] as const;
const PLAIN_KEYS = ['backspace', 'del', 'ctrl+backspace', 'shift+backspace', 'ctrl+del'];

/**
 * As much of the entry editor as fields and sections need to be edited with real keys: it opens the field under the caret,
 * offers it the keys, moves on with Tab and evaluates a section after each change.
 */
export class ThinEditor {
  readonly el = document.createElement('div');
  readonly elEdit = document.createElement('div');
  readonly options: EntryEditor['options'];
  readonly injected: EntryEditor['injected'] = {};
  readonly appData: Record<string, AppDataProvider> = {};
  readonly _sectionMap: Readonly<Record<string, Section>>;
  ignoreChildrenChange = false;
  _dropdownOpened: { close(): void } | false = false;
  /** Names of the `multi-editor:*` events raised, in order. */
  readonly raised: string[] = [];
  private open: { readonly field: Field; readonly element: HTMLElement } | undefined;
  private lastId = 0;
  private lastTid = 0;

  constructor(sections: readonly Section[]) {
    this.options = { sections, trackSections: true, disableHistorySearch: true };
    this._sectionMap = Object.fromEntries(sections.map((section) => [section.code, section]));
    for (const section of sections) {
      section.setEditor(this.asEditor()).setForEditor(true);
      for (const field of section.fields) field.setupInlineSearch({}).setupStyled({});
    }
    this.el.className = 'dekurz';
    this.elEdit.contentEditable = 'true';
    const style = document.createElement('style');
    // An empty field needs a place where the caret can stand.
    style.textContent = 'div[data-name] { min-height: 1em } .hidden { display: none }';
    this.el.append(style, this.elEdit);
    document.body.append(this.el);
    document.addEventListener('selectionchange', this.followCaret);
    // Enter acts on its keypress: an open list takes it before.
    for (const type of ['keydown', 'keypress'] as const) {
      this.elEdit.addEventListener(type, (event) => {
        if ((event.key === 'Enter') === (type === 'keypress')) this.handleKey(event);
      });
    }
    for (const name of [
      'open-field-editor',
      'close-field-editor',
      'set-field-editor-value',
      'open-field-search-editor',
      'open-field-vm-editor',
    ]) {
      this.elEdit.addEventListener(`multi-editor:${name}`, () => this.raised.push(name));
    }
    this.elEdit.addEventListener('multi-editor:set-field-editor-value', (event) => {
      const field = (event as CustomEvent<Field>).detail;
      const section = field.node?.closest('section');
      if (section) this.evaluate(section, field);
    });
  }

  asEditor(): EntryEditor {
    return this as unknown as EntryEditor;
  }
  destroy(): void {
    document.removeEventListener('selectionchange', this.followCaret);
    this.el.remove();
  }

  load(json: DekurzJSON): void {
    this.elEdit.innerHTML = JSONToDekurz(json, this.options.sections);
    const ids = [...this.elEdit.querySelectorAll('section')].map((section) => Number(section.getAttribute('data-x-id')));
    this.lastId = Math.max(0, ...ids);
    for (const section of this.elEdit.querySelectorAll('section')) this.evaluate(section, true);
  }
  toJSON(): DekurzJSON {
    return dekurzToJSON(this.elEdit);
  }

  evaluate(element: HTMLElement, changed: true | Field): void {
    const section = this._sectionMap[element.getAttribute('data-type') ?? ''];
    if (!section) return;
    section.node = element;
    section.evaluateTrackId(element);
    section.evaluateFields(element);
    section.evaluateCalcOnChange(element, changed === true ? section.fields.map(({ name }) => name) : [changed.name]);
    section.evaluateValidate(element, changed);
    section.evaluateFieldErrors(element);
    for (const each of this.sections()) this._sectionMap[each.getAttribute('data-type') ?? '']?.evaluateLabelInfo(each, this.sections());
  }
  private sections(): HTMLElement[] {
    return [...this.elEdit.querySelectorAll('section')];
  }

  /** The element of a field in the section with that place in the entry. */
  field(name: string, section = 0): HTMLElement {
    const element = this.sections()[section]?.querySelector<HTMLElement>(`div[data-name="${name}"]`);
    if (!element) throw new Error(`There is no field "${name}" in section ${section}`);
    return element;
  }
  focusField(name: string, section = 0): HTMLElement {
    const element = this.field(name, section);
    this.focusEditable(element);
    return element;
  }

  private followCaret = (): void => {
    const element = this.getContext() || undefined;
    if (element === this.open?.element) return;
    this.open?.field.closeEditor();
    this.open = undefined;
    const field = element && this.getParentSectionObj(element)?.fields.find(({ name }) => name === element.getAttribute('data-name'));
    if (!element || !field) return;
    this.open = { field, element };
    field.openEditor(element);
  };

  private handleKey(event: KeyboardEvent): void {
    const { open } = this;
    if (!open) return;
    const combinations = new Set([...FIELD_KEYS.map((name) => hotkeyMap[name]), ...PLAIN_KEYS]);
    for (const combination of combinations) {
      if (matchesKey(combination, event) && open.field.handleHotkey(combination, undefined, event)) return;
    }
    if (event.key === 'Tab' || event.key === 'Enter') {
      event.preventDefault();
      this.moveToNextEditable(open.element);
    }
  }

  getAppData(name: string): AppDataProvider {
    return this.appData[name] ?? (() => null);
  }
  getKbd(): Readonly<Record<string, string>> {
    return hotkeyMap as unknown as Readonly<Record<string, string>>;
  }
  getHotkeys(): Record<string, never> {
    return {};
  }
  _getNextSectionId(): number {
    return ++this.lastId;
  }
  getNextTrackId(): number {
    return ++this.lastTid;
  }
  getContext(): HTMLElement | null | false {
    const node = getSelection()?.anchorNode;
    if (!node || !this.elEdit.contains(node)) return false;
    return (node instanceof Element ? node : node.parentElement)?.closest<HTMLElement>('div[data-name]') ?? null;
  }
  getCurrentSection(): HTMLElement | undefined {
    return this.open?.element.closest('section') ?? undefined;
  }
  getParentSection(element: Element): HTMLElement | undefined {
    return element.closest('section') ?? undefined;
  }
  getParentSectionObj(element: Element): Section | undefined {
    return this._sectionMap[element.closest('section')?.getAttribute('data-type') ?? ''];
  }
  focusEditable(element: Element): void {
    this.elEdit.focus();
    getSelection()?.collapse(element, 0);
    this.followCaret();
  }
  moveToNextEditable(element: Element): void {
    const fields = [...this.elEdit.querySelectorAll<HTMLElement>('div[data-name]')].filter((each) => each.checkVisibility());
    const next = fields[fields.indexOf(element as HTMLElement) + 1];
    if (next) this.focusEditable(next);
  }
  focusNextEditable(element: Element): void {
    this.moveToNextEditable(element);
  }
  focusSection(section: Element): void {
    const first = section.querySelector('div[data-name]');
    if (first) this.focusEditable(first);
  }
  setCaretAtStart(element: Element): void {
    getSelection()?.collapse(element, 0);
  }
  setCaretAtEnd(element: Element): void {
    getSelection()?.selectAllChildren(element);
    getSelection()?.collapseToEnd();
  }
  getSelectedHtml(): string {
    const selection = getSelection();
    const content = document.createElement('div');
    if (selection?.rangeCount) content.append(selection.getRangeAt(0).cloneContents());
    return content.innerHTML;
  }
  containsHtml(html: string): boolean {
    return /<(?!\/?(?:br|b|i|u|span)\b)/.test(html);
  }
  _statusBarMessage(): void {}
  busyOn(): void {}
  busyOff(): void {}
}
