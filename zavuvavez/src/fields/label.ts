import type { SectionValues } from 'shared/entry-json';
import { attempt } from '../attempt.ts';
import { Field } from '../field.ts';
import { WORD_BREAK } from '../title.ts';

/** A text inside a section: a heading, a description or a line of help. It holds no value. */
export class FieldLabel extends Field {
  private readonly _marks: string[] = [];

  heading(): this {
    return this._mark('heading');
  }
  description(): this {
    return this._mark('description');
  }
  howtohelp(): this {
    return this._mark('howtohelp');
  }
  private _mark(mark: string): this {
    this._marks.push(mark);
    return this;
  }

  override toHtml(): string {
    const values = this.parent?._readValues();
    if (values && !this._hasSayIn(values)) return '';
    const ss = this.ssEnabled() ? 'ss' : '';
    const own = this._title._cssClass;
    const classes = ['FieldLabel', this._cssClass, ...this._marks, ss].filter(Boolean).join(' ');
    const label = this._title.setCssClass(classes).toHtml();
    this._title.setCssClass(own);
    if (this._isHeading) return `<br>${label}<br>`;
    if (this.nextLine) return `<br class="on-next-line${ss && ' ss'}">${label}`;
    return label && WORD_BREAK + label;
  }

  private get _isHeading(): boolean {
    return this._marks.includes('heading');
  }

  /** Where an entry is only read, a label stands if its condition holds and a field that it is the caption of has a value. */
  private _hasSayIn(values: SectionValues): boolean {
    const { _showIfFn: condition } = this;
    if (condition && !attempt(() => condition.call(this, values, this), false)) return false;
    const following = this.parent?.fields.slice(this.parent.fields.indexOf(this) + 1) ?? [];
    const next = following.findIndex((field) => field instanceof FieldLabel && (field._isHeading || !this._isHeading));
    const captioned = following.slice(0, next < 0 ? undefined : next);
    return captioned.length === 0 || captioned.some(({ name }) => values[name]?.value);
  }
}
FieldLabel.prototype._our = 'FieldLabel';
