import type { DekurzSectionRecord } from 'shared/entry-json';
import hotkeyMap from 'shared/hotkeyMap';
import { onKeys } from 'shared/keys';
import { JSONSectionToHtml } from 'zavuvavez/data';
import { parseElement } from 'zavuvavez/markup';
import type { Section } from 'zavuvavez/sections';
import { ThinEditor } from './thin-editor.ts';

/** The thin editor with what texts over several lines, searches and groups of sections ask of it besides. */
export class RichEditor extends ThinEditor {
  /** What was asked of the editor that only the whole one can do. */
  readonly asked: string[] = [];

  constructor(sections: readonly Section[]) {
    super(sections);
    Object.assign(this.options, { disableHistorySearch: false });
    onKeys(this.elEdit, hotkeyMap.duplicateLine, (event: KeyboardEvent) => this.field_()?.handleHotkey('', 'duplicateLine', event));
  }

  private field_() {
    const element = this.getContext();
    return element ? this.getParentSectionObj(element)?.fields.find(({ name }) => name === element.dataset.name) : undefined;
  }

  private around(root: Element): [before: DocumentFragment, after: DocumentFragment] {
    const selection = getSelection();
    const range = document.createRange();
    range.selectNodeContents(root);
    const after = range.cloneRange();
    range.setEnd(selection?.focusNode ?? root, selection?.focusOffset ?? 0);
    after.setStart(selection?.focusNode ?? root, selection?.focusOffset ?? 0);
    return [range.cloneContents(), after.cloneContents()];
  }
  getTextAroundCaret(root: Element) {
    const [before, after] = this.around(root);
    return { before: before.textContent ?? '', after: after.textContent ?? '' };
  }
  getCurrentLineText(root: Element): string {
    const [before, after] = this.around(root).map((part) => [...part.childNodes]);
    const start = before?.slice(before.findLastIndex(({ nodeName }) => nodeName === 'BR') + 1) ?? [];
    const breakAfter = after?.findIndex(({ nodeName }) => nodeName === 'BR') ?? -1;
    return [...start, ...(after?.slice(0, breakAfter < 0 ? undefined : breakAfter) ?? [])].map((node) => node.textContent).join('');
  }
  getLastLineText(root: HTMLElement): { text: string; replace: boolean } {
    const lines = root.innerHTML.split('<br>');
    return { text: (lines.length < 3 ? (root.textContent ?? '') : (lines.at(-2) ?? '')).trim(), replace: lines.length < 3 };
  }
  isLastLine(root: Element): boolean {
    return (this.around(root)[1].querySelectorAll('br').length ?? 0) <= 1;
  }
  pasteHtmlAtCaret(html: string): void {
    const range = getSelection()?.getRangeAt(0);
    const content = range?.createContextualFragment(html);
    const last = content?.lastChild;
    if (!range || !content || !last) return;
    range.deleteContents();
    range.insertNode(content);
    range.setStartAfter(last);
    range.collapse(true);
  }

  autocompleteSection(text: string, mode: 'replace' | 'after' = 'replace'): boolean {
    const type = Object.hasOwn(this._sectionMap, text) && text !== 't' ? this._sectionMap[text] : undefined;
    const current = this.getCurrentSection();
    if (!type || !current) return false;
    this.place(type.clone().toHtml(this._getNextSectionId()), mode, current);
    return true;
  }
  async autocompleteTemplate(text: string): Promise<true | undefined> {
    this.asked.push(`template ${text}`);
    return text === 'bolest' || undefined;
  }
  insertSection(type: Section | string): HTMLElement | undefined {
    const section = typeof type === 'string' ? this._sectionMap[type] : type;
    const current = this.getCurrentSection();
    return section && current && this.place(section.clone().toHtml(this._getNextSectionId()), 'after', current);
  }
  private place(html: string, mode: 'replace' | 'after', at: Element): HTMLElement {
    const section = document.importNode(parseElement(html), true);
    at.after(section);
    if (mode === 'replace') at.remove();
    this.focusSection(section);
    return section;
  }
  async insertSectionsFromHistory(
    records: readonly DekurzSectionRecord[],
    position: string,
    at: HTMLElement,
    { dontFocus }: { dontFocus?: boolean } = {},
  ): Promise<void> {
    let last = at;
    for (const record of records) {
      const type = this._sectionMap[String(record.props.type)]?.clone();
      const html = JSONSectionToHtml(type, { ...record, id: this._getNextSectionId() }, undefined, this.options.sections);
      if (!html) continue;
      const section = document.importNode(parseElement(html), true);
      last.after(section);
      last = section;
    }
    if (position === 'replace') at.remove();
    if (!dontFocus && last !== at) this.focusSection(last);
  }
  getSectionsInGroup(head: Element): HTMLElement[] {
    const preferred = this.getParentSectionObj(head.firstElementChild ?? head)?.getPreferredSections() || [];
    const members: HTMLElement[] = [];
    for (
      let next = head.nextElementSibling;
      next && preferred.includes((next as HTMLElement).dataset.type ?? '');
      next = next.nextElementSibling
    ) {
      members.push(next as HTMLElement);
    }
    return members;
  }
  removeSections(sections: readonly Element[]): void {
    for (const section of sections) section.remove();
  }
  _evaluateSectionGroups(): void {}
  sectionCodeToShortcut(code: string): string {
    return this._sectionMap[code]?.shortcut ?? code;
  }
  searchSectionHistory(_section?: Element, text?: string): void {
    this.asked.push(`history ${text ?? ''}`);
  }
  openSectionDropdown(): void {
    this.asked.push('sections');
  }
  openTemplateDropdown(): void {
    this.asked.push('templates');
  }
  openSnippetDropdown(): void {
    this.asked.push('snippets');
  }
  openTextSelectionDropdown(): void {
    this.asked.push('formats');
  }
}
