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
    super(host, { appData, prefs: { autoTextDropdown: 0 }, ...services }, { sections, trackSections: true, ...options });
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
  /** Puts the caret after so many characters and lines of a field, or selects from there. */
  caretIn(name: string, section: number, from: number, to = from): void {
    this._restoreSelection(this.focusField(name, section), { start: from, end: to });
  }
  /** The entry as it reads, with the caret as "|": sections on lines, in them the fields that hold something. */
  read(): string {
    const caret = this.getContext();
    const places = caret ? this._saveSelection(caret).start : 0;
    const textOf = (field: HTMLElement) => {
      const text = field.innerHTML.replaceAll('&nbsp;', ' ').replace(/<br>$/, '').replaceAll('<br>', '/');
      return field === caret ? `${text.slice(0, places)}|${text.slice(places)}` : text;
    };
    const sectionOf = (section: HTMLElement) =>
      [...section.querySelectorAll<HTMLElement>('div[data-name]')]
        .flatMap((field) => (textOf(field) ? `${field.dataset.name}:${textOf(field)}` : []))
        .join(' ');
    return this.shown().map(sectionOf).join('\n');
  }
  shown(): HTMLElement[] {
    return [...this.elEdit.querySelectorAll<HTMLElement>('section:not(.hidden)')];
  }

  remove(): void {
    this.destroy();
    this.el.remove();
  }
}

/** A stored entry of such sections, with ids from 1. */
export function entryOf(
  ...sections: readonly (readonly [type: string, values?: Readonly<Record<string, string>>, props?: object])[]
): DekurzJSON {
  const records = sections.map(([type, values = {}, props = {}], order) => ({
    id: order + 1,
    order,
    props: { type, ...props },
    value: Object.fromEntries(Object.entries(values).map(([name, value]) => [name, { value, props: {} }])),
  }));
  return Object.fromEntries(records.map(({ props: { type } }) => [type, records.filter(({ props }) => props.type === type)]));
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
