import 'shared/look.css';
import 'zavuvavez/editor.css';
import type { DekurzJSON } from 'shared/entry-json';
import { JSONToDekurz } from 'zavuvavez/data';
import type { AppDataProvider } from 'zavuvavez/editor';
import { EditorMultiCtl } from 'zavuvavez/editor-multi';
import type { EditorOptions, EditorServices } from 'zavuvavez/editor-multi/services';
import type { Section } from 'zavuvavez/sections';

/** The entry editor on a page of its own, with what tests ask of it besides. */
export class TestEditor extends EditorMultiCtl {
  readonly appData: Record<string, AppDataProvider>;
  /** What the editor told its host, in order. */
  readonly told: string[] = [];

  constructor(sections: readonly Section[], options: EditorOptions = {}, services: EditorServices = {}) {
    const host = document.createElement('div');
    host.innerHTML = '<div class="dekurz" contenteditable="true" tabindex="0" lang="sk" spellcheck="false"></div>';
    document.body.append(host);
    const appData: Record<string, AppDataProvider> = {};
    super(host, { appData, ...services }, { sections, trackSections: true, ...options });
    this.appData = appData;
    this.setParentNode(host);
    for (const name of TOLD) host.addEventListener(name, () => this.told.push(name.replace('multi-editor:', '')));
  }

  /** Opens an entry. The caret stays out of it until a test puts it there. */
  load(json: DekurzJSON): void {
    this.setValue(JSONToDekurz(json, this.options.sections), true);
  }

  /** The element of a field in the section with that place among those that show. */
  field(name: string, section = 0): HTMLElement {
    const element = this.shown()[section]?.querySelector<HTMLElement>(`div[data-name="${name}"]`);
    if (!element) throw new Error(`There is no field "${name}" in section ${section}`);
    return element;
  }
  focusField(name: string, section = 0): HTMLElement {
    const element = this.field(name, section);
    this.focusEditable(element);
    return element;
  }
  shown(): HTMLElement[] {
    return [...this.elEdit.querySelectorAll<HTMLElement>('section:not(.hidden)')];
  }

  remove(): void {
    this.destroy();
    this.el.remove();
  }
}

const TOLD = [
  'focus',
  'blur',
  'multi-editor:context-changed',
  'multi-editor:section-changed',
  'multi-editor:section-changed-bulk',
  'multi-editor:section-inserted',
  'multi-editor:section-removed',
  'multi-editor:section-removed-bulk',
  'multi-editor:section-moved',
  'multi-editor:html-inserted',
  'multi-editor:open-field-editor',
  'multi-editor:close-field-editor',
  'multi-editor:set-field-editor-value',
];
