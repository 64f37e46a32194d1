import { letterPerByte } from 'shared/letter-per-byte';

/**
 * Copied parts of an entry travel on the clipboard as text: a prefix, then their markup in Base64. So they reach another
 * entry, in another window too, and other programs get one word instead of markup.
 */
const PASTE_PREFIX = '-vesk-';

/** The entry that whole sections come from: what they say of its day and patient must not pass for another one's. */
export interface Origin {
  readonly time?: string | undefined;
  readonly patientId?: unknown;
  /** Fields that say what the patient's last sections said, as "oa.text". */
  readonly takenOver?: readonly string[] | undefined;
}
/** Stands behind the sections, where nobody sees it. */
const ORIGIN = /<!--(\{.*\})-->$/;

export function packCopied(html: string, origin?: Origin): string {
  const isWhole = origin?.time && html.startsWith('<section');
  const text = isWhole ? `${html}<!--${JSON.stringify(origin)}-->` : html;
  return PASTE_PREFIX + btoa(letterPerByte(new TextEncoder().encode(text)));
}

export function originOf(html: string): Origin {
  try {
    return JSON.parse(ORIGIN.exec(html)?.[1] ?? '{}');
  } catch {
    return {};
  }
}

/** The markup in a clipboard text; nothing when the text is no copied part of an entry. */
export function unpackCopied(text: string): string | undefined {
  if (!text.startsWith(PASTE_PREFIX)) return undefined;
  try {
    const bytes = atob(text.slice(PASTE_PREFIX.length).trim());
    return new TextDecoder().decode(Uint8Array.from(bytes, (byte) => byte.charCodeAt(0)));
  } catch {
    return undefined;
  }
}
