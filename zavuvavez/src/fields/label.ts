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
    if (!this._isRead()) return '';
    const ss = this.ssEnabled() ? 'ss' : '';
    const own = this._title._cssClass;
    const classes = ['FieldLabel', this._cssClass, ...this._marks, ss].filter(Boolean).join(' ');
    const label = this._title.setCssClass(classes).toHtml();
    this._title.setCssClass(own);
    if (this._marks.includes('heading')) return `<br>${label}<br>`;
    if (this.nextLine) return `<br class="on-next-line${ss && ' ss'}">${label}`;
    return label && WORD_BREAK + label;
  }

  /** An editor hides the labels whose condition fails; where an entry is only read, they aren't written. */
  private _isRead(): boolean {
    const { _showIfFn: condition } = this;
    const values = condition && this.parent?._readValues();
    return !values || Boolean(attempt(() => condition.call(this, values, this), false));
  }
}
FieldLabel.prototype._our = 'FieldLabel';
