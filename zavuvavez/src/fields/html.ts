import { cleanHtml } from '../clean-html.ts';
import { Field } from '../field.ts';
import { writeAttribute } from '../write-html.ts';

/** Rich text over several lines. */
export class FieldHtml extends Field {
  _handleAutoInsert = false;
  _handleEditorEmptyPlaceholder = false;

  /** Typing a section's or template's shortcut inserts it wherever in the section the field stands. */
  handleAutoInsert(flag = true): this {
    this._handleAutoInsert = flag;
    return this;
  }

  /** While the whole editor is empty the field shows the editor's placeholder. */
  handleEditorEmptyPlaceholder(flag = true): this {
    this._handleEditorEmptyPlaceholder = flag;
    return this;
  }

  override _contentOf(value: string): { html: string; styled: boolean } {
    const html = cleanHtml(value);
    return { html: html === '<br>' ? '' : html, styled: false };
  }

  protected override _moreAttributes(): string {
    const placeholder = this._handleEditorEmptyPlaceholder && this.editor?.options.placeholder;
    return placeholder ? writeAttribute('editor-empty-placeholder', placeholder) : '';
  }
}
FieldHtml.prototype._our = 'FieldHtml';
