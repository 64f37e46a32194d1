import type { Section } from 'zavuvavez/sections';
import { TestEditor } from './entry-editor.ts';

/** The editor with what texts ask of lists and templates, until it has them itself. */
export class RichEditor extends TestEditor {
  /** What was asked of the editor that it can't do yet. */
  readonly asked: string[] = [];

  constructor(sections: readonly Section[]) {
    super(sections, {}, { prefs: {} });
    const ask = (what: string) => () => {
      this.asked.push(what);
    };
    Object.assign(this, {
      openSectionDropdown: ask('sections'),
      openTemplateDropdown: ask('templates'),
      openSnippetDropdown: ask('snippets'),
      openTextSelectionDropdown: ask('formats'),
      autocompleteSection: (text: string, position: 'replace' | 'after') =>
        text !== 't' && this.insertSection(text, position) !== undefined,
      autocompleteTemplate: async (text: string, _position: unknown, takeTyped: () => boolean) => {
        this.asked.push(`template ${text}`);
        return (text === 'bolest' && takeTyped()) || undefined;
      },
    });
    this.el.addEventListener('multi-editor:open-section-history-search', (event) => {
      this.asked.push(`history ${(event as CustomEvent<{ searchString?: string }>).detail.searchString ?? ''}`);
    });
  }
}
