/** What JSON can't carry, or not well, with its place in the message. Large byte data go another way and leave their name. */
type Special = readonly [path: readonly string[], kind: 'date' | 'bytes' | 'large-bytes', value: string | number];
/** A long one goes that way, too, as a whole. */
type Message = readonly [plain?: unknown, specials?: readonly Special[]];

/** Another way for large parts. */
export interface PartCarrier {
  /** Answers the name of the part, or undefined when it can't go this way. */
  put(part: string | Uint8Array<ArrayBuffer>): string | undefined;
  get(name: string, isText: boolean): string | Uint8Array;
}

/**
 * Writes and reads what crosses between host and pages: plain data with byte data and dates in it.
 * The function is also sent to the pages as text, so it uses nothing from outside itself.
 */
export function payloadCodec() {
  const { parse, stringify } = JSON; // pages may replace them
  const LARGE = 100_000;
  const toBase64 = (bytes: Uint8Array): string => {
    const STEP = 0x8000; // more characters than this at once overflow the stack
    let text = '';
    for (let at = 0; at < bytes.length; at += STEP) text += String.fromCharCode(...bytes.subarray(at, at + STEP));
    return btoa(text);
  };
  const fromBase64 = (text: string): Uint8Array => {
    const plain = atob(text);
    const bytes = new Uint8Array(plain.length);
    for (let at = 0; at < plain.length; at++) bytes[at] = plain.charCodeAt(at);
    return bytes;
  };

  /** Answers the value itself unless something in it has to be taken out. */
  const takeOut = (value: unknown, path: string[], specials: Special[], carrier?: PartCarrier): unknown => {
    if (typeof value !== 'object' || value === null) return value;
    // Values from a frame inside the page have classes of their own, so classes are told by name.
    const kind = Object.prototype.toString.call(value);
    if (kind === '[object Date]') {
      specials.push([[...path], 'date', (value as Date).getTime()]);
      return null;
    }
    if (kind === '[object ArrayBuffer]' || ArrayBuffer.isView(value)) {
      const bytes = ArrayBuffer.isView(value)
        ? new Uint8Array(value.buffer as ArrayBuffer, value.byteOffset, value.byteLength)
        : new Uint8Array(value as ArrayBuffer);
      const name = bytes.length > LARGE ? carrier?.put(bytes) : undefined;
      specials.push(name ? [[...path], 'large-bytes', name] : [[...path], 'bytes', toBase64(bytes)]);
      return null;
    }
    if ('toJSON' in value) return value; // it knows its own form
    let copy: Record<string, unknown> | undefined;
    const members = value as Record<string, unknown>;
    for (const key in members) {
      const member = members[key];
      if (typeof member !== 'object') continue;
      path.push(key);
      const plain = takeOut(member, path, specials, carrier);
      path.pop();
      if (plain === member) continue;
      copy ??= (Array.isArray(value) ? [...value] : { ...value }) as Record<string, unknown>;
      copy[key] = plain;
    }
    return copy ?? value;
  };

  return {
    encode(value: unknown, carrier?: PartCarrier): string {
      if (value === undefined) return '[]';
      const specials: Special[] = [];
      const plain = takeOut(value, [], specials, carrier);
      const text = stringify(specials.length ? [plain, specials] : [plain]);
      const name = text.length > LARGE ? carrier?.put(text) : undefined;
      return name ? stringify({ name }) : text;
    },
    decode(text: string, carrier?: PartCarrier): unknown {
      const sent = parse(text) as Message | { readonly name: string };
      const whole = 'name' in sent ? (parse(String(carrier?.get(sent.name, true))) as Message) : sent;
      for (const [path, kind, value] of whole[1] ?? []) {
        let place = whole as unknown as Record<string, unknown>;
        let key = '0';
        for (const step of path) {
          place = place[key] as Record<string, unknown>;
          key = step;
        }
        if (kind === 'date') place[key] = new Date(value);
        else if (kind === 'bytes') place[key] = fromBase64(String(value));
        else place[key] = carrier?.get(String(value), false);
      }
      return whole[0];
    },
  };
}
