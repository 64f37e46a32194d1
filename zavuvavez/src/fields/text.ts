import { htmlToText } from '../clean-html.ts';
import type { MenuEntry } from '../editor.ts';
import { Field, type FieldInput, OPEN_ON_HOTKEY, type ValueRecord } from '../field.ts';

/** A text that shows as discs until it is revealed. */
export class FieldPassword extends Field {
  constructor(name?: string, title?: string, help?: string) {
    super(name, title, help);
    this.setAutoOpen(OPEN_ON_HOTKEY);
  }

  /** It may begin with anything. */
  override _evalExpr(): false {
    return false;
  }

  override _openCustomEditor(): void {
    this.node?.classList.toggle('reveal');
  }

  override getContextMenu(element: HTMLElement): MenuEntry[] {
    return [...super.getContextMenu(element), { label: 'Zobraz/Skry obsah', callback: () => element.classList.toggle('reveal') }];
  }
}
FieldPassword.prototype._our = 'FieldPassword';

interface Address {
  readonly street?: string | undefined;
  readonly city?: string | undefined;
  readonly zip?: string | undefined;
}

/** An address typed as street, city and zip between commas, and kept in these parts too. */
export class FieldAddress extends Field {
  override _formatValue(value: FieldInput): ValueRecord {
    if (typeof value === 'string') {
      if (!value) return {};
      const [street, city, zip] = htmlToText(value)
        .split(',')
        .map((part) => part.trim());
      return { value, props: { street, city, zip } };
    }
    const record = super._formatValue(value);
    if (this._isStored(value)) return record;
    const props: Address & ValueRecord = record.props ?? record;
    return { value: [props.street, props.city, props.zip].filter(Boolean).join(', '), props };
  }

  // Another field of the section edits the address; this one only shows that it can be.
  override _openCustomEditor(): void {}
}
