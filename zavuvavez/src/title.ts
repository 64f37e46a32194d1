import type { Field } from './field.ts';
import type { Section } from './sections.ts';
import { quoteattr } from './values.ts';

/** A zero-width blank: lines may break between fields, and a copied entry keeps its words apart. */
export const WORD_BREAK = '&#8203';

/** The label of a section or a field. Its text comes from the definition and may hold markup. */
export class Title {
  text: string;
  _maxText: number | false = false;
  _cssClass = '';
  _parent: Section | Field | undefined;

  constructor(text: string) {
    this.text = text;
  }

  setParent(parent: Section | Field): this {
    this._parent = parent;
    return this;
  }

  /** The widest the label gets, in characters; a longer one is cut and shows itself whole as a tooltip. */
  setMaxText(width: number): this {
    this._maxText = width;
    return this;
  }

  setCssClass(classes: string): this {
    this._cssClass = classes;
    return this;
  }

  toString(): string {
    return this.text;
  }

  parent(): Section | Field | undefined {
    return this._parent;
  }

  toHtml(hasValue = true): string {
    if (!this.text) return '';
    const classes = `${this._cssClass}${hasValue ? '' : ' _noval'}`;
    const tooltip = this._maxText ? ` title="${quoteattr(this.text)}"` : '';
    const width = this._maxText ? ` style="width:${this._maxText}ch"` : '';
    const cut = this._maxText ? ['truncate'] : [];
    if (this._parent && Object.hasOwn(this._parent, 'fields')) {
      const all = ['section-label', ...cut, classes, (this._parent as Section).sectionInfo ? 'has-info' : ''].join(' ');
      return `<label class="${all}"${tooltip}${width}>${this.text}${WORD_BREAK}:</label>`;
    }
    const name = quoteattr((this._parent as Field | undefined)?.name ?? '');
    return `<label data-for="${name}"${tooltip} class="${[...cut, classes].join(' ')}"${width}>${this.text}${WORD_BREAK}</label>`;
  }
}
