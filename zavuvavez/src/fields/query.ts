import { escapeHtml } from 'shared/escape-html';
import { Field, OPEN_ON_HOTKEY } from '../field.ts';
import { writeText } from '../write-html.ts';
import { askHost, sectionDataOf, takeAnswer } from './ask-host.ts';

export interface BuiltQuery {
  readonly sql: { readonly sql: string };
  readonly rules: unknown;
}

/** A query put together in the visual builder: its text, and the rules that the builder opens with again. */
export class FieldQueryBuilder extends Field {
  config: object | undefined;

  constructor(name?: string, title?: string, help?: string, config?: object) {
    super(name, title, help);
    this.config = config;
    this.setAutoOpen(OPEN_ON_HOTKEY).openEditorOnDblClick(true).allowUserOverride(false);
  }

  setConfig(config: object): this {
    this.config = config;
    return this;
  }

  override _openCustomEditor(): void {
    if (this.config) askHost(this, 'open-query-builder', { field: this, sectionData: sectionDataOf(this) });
    else console.error('FieldQueryBuilder: config for query builder was not provided');
  }

  override editorSubmitted(result: BuiltQuery | undefined): void {
    takeAnswer(this, (node) => {
      // Escaped, the prop is read back as the text that it is.
      const rules = result && escapeHtml(JSON.stringify(result.rules)).replaceAll("'", '&#39;');
      this.setValue(result && { value: writeText(result.sql.sql), props: { rules } });
      this.editor?.focusEditable(node);
    });
  }
}
