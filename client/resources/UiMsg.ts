import type { UiMessage } from 'shared/md';

type Writable = { -readonly [member in keyof UiMessage]: UiMessage[member] };

/** Builds a message to the user. It can also be thrown: whoever reports the failure shows it as it is. */
export default class UiMsg {
  readonly payload: Writable;

  constructor(message: UiMessage = {}) {
    this.payload = { ...message };
  }

  text(text: string): this {
    this.payload.text = text;
    return this;
  }

  key(id: string): this {
    this.payload.id = id;
    return this;
  }

  advice(): this {
    this.payload.severity = 1;
    return this;
  }

  warn(): this {
    this.payload.severity = 5;
    return this;
  }

  important(): this {
    this.payload.severity = 10;
    return this;
  }

  /** Shows it as a dialog too. False leaves that as it is. */
  dialog(options: UiMessage['dialog'] | false = {}): this {
    if (options) this.payload.dialog = options;
    return this;
  }
}
