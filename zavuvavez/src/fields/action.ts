import { Field } from '../field.ts';

/** The place in a group head where its actions are called. It takes no typing. */
export class FieldAction extends Field {
  constructor(name: string, title = '', help = '') {
    super(name, title, help);
    this.allowUserOverride(false);
  }
}
FieldAction.prototype._our = 'FieldAction';
