/** Byte data and dates, with their places in the message: JSON can't carry them. */
type Special = readonly [path: readonly string[], kind: 'bytes' | 'date', value: string | number];

/**
 * Writes and reads what crosses between host and pages: plain data with byte data and dates in it.
 * The function is also sent to the pages as text, so it uses nothing from outside itself.
 */
export function payloadCodec() {
  const { parse, stringify } = JSON; // pages may replace them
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
  const takeOut = (value: unknown, path: string[], specials: Special[]): unknown => {
    if (typeof value !== 'object' || value === null) return value;
    // Values from a frame inside the page have classes of their own, so classes are told by name.
    const kind = Object.prototype.toString.call(value);
    if (kind === '[object Date]') {
      specials.push([[...path], 'date', (value as Date).getTime()]);
      return null;
    }
    if (kind === '[object ArrayBuffer]' || ArrayBuffer.isView(value)) {
      const bytes = ArrayBuffer.isView(value)
        ? new Uint8Array(value.buffer, value.byteOffset, value.byteLength)
        : new Uint8Array(value as ArrayBuffer);
      specials.push([[...path], 'bytes', toBase64(bytes)]);
      return null;
    }
    if ('toJSON' in value) return value; // it knows its own form
    let copy: Record<string, unknown> | undefined;
    const members = value as Record<string, unknown>;
    for (const key in members) {
      const member = members[key];
      if (typeof member !== 'object' || member === null) continue;
      path.push(key);
      const plain = takeOut(member, path, specials);
      path.pop();
      if (plain === member) continue;
      copy ??= (Array.isArray(value) ? [...value] : { ...value }) as Record<string, unknown>;
      copy[key] = plain;
    }
    return copy ?? value;
  };

  return {
    encode(value: unknown): string {
      if (value === undefined) return '[]';
      const specials: Special[] = [];
      const plain = takeOut(value, [], specials);
      return stringify(specials.length ? [plain, specials] : [plain]);
    },
    decode(text: string): unknown {
      const whole = parse(text) as [unknown, Special[]?];
      for (const [path, kind, value] of whole[1] ?? []) {
        let place = whole as unknown as Record<string, unknown>;
        let key = '0';
        for (const step of path) {
          place = place[key] as Record<string, unknown>;
          key = step;
        }
        place[key] = kind === 'date' ? new Date(value) : fromBase64(String(value));
      }
      return whole[0];
    },
  };
}
